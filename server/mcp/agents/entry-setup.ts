/*
 * Manages agents whose configuration files hold our server as one named entry. Each operation
 * looks up the targets and reads their files anew, so no parsed data is carried from one call to
 * the next. Changes go through writeEntry, which edits the text with the target's format and gives
 * the saver a check on the data that must result. The record of own entries is asked before a
 * present entry is touched, and it is updated after each write.
 */
import { isDeepStrictEqual } from 'node:util';
import { Failure } from '../../../shared/failure.ts';
import type { McpConnection } from '../../../shared/mcp/types.ts';
import type { AgentSetup } from './agent-setup.ts';
import type { AgentConfigTarget } from './agent-targets.ts';
import { parentAt, readConfig, saveConfig } from './config-file.ts';
import {
  isConnected,
  OLDER_SERVER_NAMES,
  type OwnEntries,
  SERVER_NAME,
  withConnectionOf,
} from './own-entries.ts';

/** Sets up an agent that reads our entry from one or more of its configuration files. */
export function createEntrySetup(
  findTargets: () => readonly AgentConfigTarget[],
  own: OwnEntries,
): AgentSetup {
  // A section that doesn't exist reads as an empty object, so callers can look up names without
  // checking the path first.
  const read = ({ file, keys, json5 = false }: AgentConfigTarget) => {
    const config = readConfig(file, { mayBeJson5: json5 });
    return { config, section: parentAt(config.data, keys) ?? {} };
  };
  const isSetUp = (target: AgentConfigTarget, connection: McpConnection) =>
    isConnected(read(target).section[SERVER_NAME], target.entry(connection));

  /** Writes our entry into the file, or removes it when there is none. */
  function writeEntry(
    target: AgentConfigTarget,
    entry: Record<string, unknown> | undefined,
    connection: McpConnection,
  ) {
    const { config, section } = read(target);
    // An entry under an older name goes only if it holds this same connection.
    const older = OLDER_SERVER_NAMES.filter((name) =>
      own.sameConnection(section[name], connection),
    );
    const names = SERVER_NAME in section ? [...older, SERVER_NAME] : older;
    // With an older entry left, the file must change even if the current entry is right. When
    // removing an entry that isn't there, both sides are undefined and the file stays untouched.
    const isUnchanged = older.length === 0 && isDeepStrictEqual(section[SERVER_NAME], entry);
    if (isUnchanged) return;

    const pathOf = (name: string) => [...target.keys, name];
    // The present entry has to go first, since add expects a name that doesn't exist yet.
    const left = names.reduce(
      (text, name) => config.format.remove(text, pathOf(name)),
      config.content,
    );
    const text = entry ? config.format.add(left, pathOf(SERVER_NAME), entry) : left;
    const kept = Object.entries(section).filter(([name]) => !names.includes(name));
    const changed = Object.fromEntries(entry ? [...kept, [SERVER_NAME, entry]] : kept);
    // Built from the parsed data, not from the edited text, so an edit that altered any other
    // value fails the comparison below.
    const expected = withSection(config.data, target.keys, changed);
    saveConfig(config, text, (data) => {
      // Some formats can't write an empty section, so a missing one counts as empty.
      const found = parentAt(data, target.keys) ?? {};
      return isDeepStrictEqual(withSection(data, target.keys, found), expected);
    });
  }

  return {
    describe() {
      const paths = findTargets().map(({ file }) => file);
      return { configPath: paths[0], paths };
    },

    isInstalled: (connection) => findTargets().every((target) => isSetUp(target, connection)),

    set(enabled, connection) {
      const targets = findTargets();
      // Check all files before any of them is changed.
      for (const target of targets) {
        // This applies to switching off as well: an entry of someone else under our name ends the
        // call before the first write.
        const present = read(target).section[SERVER_NAME];
        if (present === undefined || own.isOurs(target.file, present, connection)) continue;
        throw new Failure(
          'The Morlavex server name belongs to another connection. It was left unchanged.',
        );
      }
      for (const target of targets) {
        writeEntry(target, enabled ? target.entry(connection) : undefined, connection);
        if (enabled) own.remember(target.file, target.entry(connection));
        else own.forget(target.file);
      }
      // Reads the files once more after all writes. Switched off means that the name itself is
      // gone, so an entry of null would still count as present.
      const isRight = (target: AgentConfigTarget) =>
        enabled ? isSetUp(target, connection) : !(SERVER_NAME in read(target).section);
      if (targets.every(isRight)) return;
      throw new Failure('The agent configuration changed before verification. Try again.');
    },

    renew(connection) {
      for (const target of findTargets()) {
        const present = read(target).section[SERVER_NAME];
        // An entry that isn't ours is passed over silently here, whereas set refuses it with an
        // error.
        if (!own.isOurs(target.file, present, connection)) continue;
        const entry = withConnectionOf(present, target.entry(connection));
        writeEntry(target, entry, connection);
        own.remember(target.file, entry);
      }
    },
  };
}

/**
 * Copies the data with the section put at the path, creating levels that are missing: undefined
 * with the path a, b and the section {x: 1} gives {a: {b: {x: 1}}}. The input isn't changed, and
 * an empty path returns the section itself.
 */
function withSection(data: unknown, [key, ...rest]: readonly string[], section: object): unknown {
  if (key === undefined) return section;
  const holder = data as Record<string, unknown> | undefined;
  return { ...holder, [key]: withSection(holder?.[key], rest, section) };
}
