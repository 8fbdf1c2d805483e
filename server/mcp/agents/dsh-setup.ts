/*
 * Connects an agent whose configuration is a YAML list of patches, by adding a patch that inserts
 * our plugin. Reading turns the patches into rows that remember their position, and from these
 * come the candidates, which look like ours by plugin and server name, and the owned ones, which
 * the record of own entries confirms. Writing edits the text at those positions, so that the rest
 * keeps its form, and separately works out the data that must result. The file is saved if both
 * agree.
 */
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isMap, isSeq, parseDocument, type YAMLMap, type YAMLSeq } from 'yaml';
import { Failure } from '../../../shared/failure.ts';
import { asObject } from '../../../shared/fields.ts';
import type { McpConnection } from '../../../shared/mcp/types.ts';
import type { AgentSetup } from './agent-setup.ts';
import { expandHome, type Home, httpEntry } from './agent-targets.ts';
import { readConfig, saveConfig } from './config-file.ts';
import { addToSequence, removeCollectionItem } from './formats/yaml.ts';
import {
  isConnected,
  OLDER_SERVER_NAMES,
  type OwnEntries,
  SERVER_NAME,
  withConnectionOf,
} from './own-entries.ts';

const PLUGIN_ID = 'mcp-morlavex';
const PLUGIN_NAME = '@deepseek-ai/dsh-mcp-client';

const dshPlugin = (connection: McpConnection) => ({
  id: PLUGIN_ID,
  name: PLUGIN_NAME,
  config: { serverName: SERVER_NAME, transport: 'streamable-http', ...httpEntry(connection) },
});

/** A plugin in DSH's configuration, with the number of its patch and its place in that patch. */
interface Row {
  /**
   * Both numbers are indexes from 0 in the file as it was read, and find the row in the parsed
   * data as well as in the YAML nodes.
   */
  patch: number;
  place: number;
  value: Record<string, unknown>;
}

/** Sets up DSH, whose configuration is a list of patches; we add one that inserts our plugin. */
export function createDshSetup({ homeDir, env }: Home, own: OwnEntries): AgentSetup {
  // An empty DSH_HOME counts as unset, because of the || operator.
  const file = join(expandHome(env.DSH_HOME || join(homeDir, '.dsh'), homeDir), 'cordis.patch.yml');

  function read() {
    const config = readConfig(file);
    // readConfig gives an empty mapping for a file that is missing, empty or has only remarks.
    // That counts as a list without patches.
    const isBlank = isDeepStrictEqual(config.data, {});
    if (!isBlank && !Array.isArray(config.data)) {
      throw new Failure('DSH patches must be a YAML sequence. The file was left unchanged.');
    }
    const patches = (isBlank ? [] : config.data) as unknown[];
    const rows = patches.flatMap((value, patch): Row[] => {
      const inserted = asObject(value)?.insert;
      if (!Array.isArray(inserted)) return [];
      // The place is counted before rows that aren't mappings are dropped, so it stays right for
      // the original list.
      return inserted.flatMap((row, place) => {
        const plugin = asObject(row);
        return plugin ? { patch, place, value: plugin } : [];
      });
    });
    return { config, patches, rows, candidates: rows.filter(isCandidate) };
  }

  // The connection's fields lie in the plugin's config, while remember gets the whole plugin, so
  // both are tried.
  const isOurs = ({ value }: Row, connection: McpConnection) =>
    own.isOurs(file, value, connection) || own.isOurs(file, value.config, connection);

  /** Writes our plugin in place of these rows, or removes them when there is none. */
  function writePlugin(plugin: object | undefined, owned: readonly Row[]) {
    const values = owned.map(({ value }) => value);
    // If the file already has what is wanted, it isn't written and no backup is made. This also
    // covers switching off when nothing is ours.
    if (!isDeepStrictEqual(values, plugin ? [plugin] : [])) {
      const { config, patches } = read();
      // Goes from the last row to the first. With rows at places 0 and 2, removing 2 first leaves
      // 0 valid; the other way round, 2 would have become 1.
      const left = owned.toReversed().reduce(removeRow, config.content);
      // Parsed again, since the removals have moved the positions in the text.
      const added = plugin ? addToSequence(left, sequenceOf(left), { insert: [plugin] }) : left;
      const kept = withoutRows(patches, owned);
      const expected = plugin ? [...kept, { insert: [plugin] }] : kept;
      // A text from which the last patch was removed parses as null, which stands for an empty
      // list here.
      saveConfig(config, added, (data) => isDeepStrictEqual(data ?? [], expected));
    }
    if (plugin) own.remember(file, plugin);
    else own.forget(file);
  }

  return {
    describe: () => ({ configPath: file, paths: [file] }),

    isInstalled(connection) {
      const { candidates } = read();
      const [row] = candidates;
      // Two candidates, for instance one under an older name, don't count as installed; switching
      // on again replaces those that are ours by one.
      return (
        candidates.length === 1 && isConnected(row?.value.config, dshPlugin(connection).config)
      );
    },

    renew(connection) {
      const row = read().candidates.find(
        (candidate) => nameOf(candidate) === SERVER_NAME && isOurs(candidate, connection),
      );
      // Without an entry of ours there is nothing to renew, so a removed plugin stays removed.
      if (!row) return;
      // Starts from the config in the file, so that what somebody changed there, such as enabled:
      // false, is kept.
      const config = withConnectionOf(row.value.config, dshPlugin(connection).config);
      writePlugin({ ...row.value, config }, [row]);
    },

    set(enabled, connection) {
      const { rows, candidates } = read();
      const plugin = dshPlugin(connection);
      const owned = candidates.filter((row) => isOurs(row, connection));
      // Refused for switching on and off alike. A foreign plugin under an older name is no
      // obstacle and is left alone.
      if (candidates.some((row) => nameOf(row) === SERVER_NAME && !owned.includes(row))) {
        throw new Failure(
          'The Morlavex server name belongs to another connection. It was left unchanged.',
        );
      }
      // Matters just for switching on. An owned row with this ID is no conflict, since it is about
      // to be replaced.
      if (enabled && rows.some((row) => row.value.id === PLUGIN_ID && !owned.includes(row))) {
        throw new Failure(
          'DSH already uses the mcp-morlavex plugin ID. Rename that conflicting plugin before connecting.',
        );
      }
      writePlugin(enabled ? plugin : undefined, owned);
    },
  };
}

const nameOf = ({ value }: Row) => asObject(value.config)?.serverName;

const isCandidate = (row: Row) =>
  row.value.name === PLUGIN_NAME &&
  [SERVER_NAME, ...OLDER_SERVER_NAMES].includes(String(nameOf(row)));

function sequenceOf(text: string) {
  const { contents } = parseDocument(text, { logLevel: 'error' });
  return isSeq(contents) ? contents : undefined;
}

/**
 * Whether the patch only inserts plugins, so that it can be removed together with its last plugin.
 */
const onlyInserts = (patch: unknown) => isDeepStrictEqual(Object.keys(patch as object), ['insert']);

/**
 * Removes one row from the text. The casts hold because the row was read from this place, so its
 * patch and its insert list exist.
 */
function removeRow(text: string, { patch, place }: Row) {
  const sequence = sequenceOf(text) as YAMLSeq;
  const holder = sequence.items[patch] as YAMLMap;
  const inserted = holder.get('insert', true) as unknown as YAMLSeq;
  // A patch that has nothing but this one row goes as a whole. One with a second row, or with
  // another key such as at, stays and loses just the row.
  const isEmptied = inserted.items.length === 1 && isMap(holder) && holder.items.length === 1;
  return isEmptied
    ? removeCollectionItem(text, sequence, patch)
    : removeCollectionItem(text, inserted, place);
}

/**
 * The same removal on the data, against which the edited text is checked, so both must treat an
 * emptied patch alike. From insert: [x, ours] with place 1 gone, insert: [x] remains; from insert:
 * [ours] alone, no patch remains.
 */
const withoutRows = (patches: readonly unknown[], owned: readonly Row[]) =>
  patches.flatMap((value, patch) => {
    const gone = owned.filter((row) => row.patch === patch).map(({ place }) => place);
    if (gone.length === 0) return [value];
    const holder = value as { insert: unknown[] };
    const insert = holder.insert.filter((_, place) => !gone.includes(place));
    return insert.length === 0 && onlyInserts(holder) ? [] : [{ ...holder, insert }];
  });
