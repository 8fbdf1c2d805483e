import { hash } from 'node:crypto';
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasDraft, DraftStart, KeptDraft } from '../../../shared/draft.ts';
import { Failure } from '../../../shared/failure.ts';
import { asObject, fieldsOf, listOf } from '../../../shared/fields.ts';
import { applyLineChanges, type LineChanges } from '../../../shared/line-changes.ts';
import type { Opening } from '../../../shared/opening.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { unlessMissing, writeFileAtomic } from '../../utils/files.ts';

interface DraftKey {
  accountId: string;
  workflowId: string;
}

interface DraftChange {
  opening: Opening;
  draft: CanvasDraft;
  /** Sent with the first change of a new draft, which replaces the project's earlier draft. */
  start?: DraftStart;
}

export type DraftStore = ReturnType<typeof createDraftStore>;

const ENDING = '.draft';

/**
 * Keeps the changes since the last save, in case the application ends without saving, and the
 * generations that are still in the project's queue.
 */
export function createDraftStore(folder: string) {
  /** The latest change of each draft that this process has begun. */
  const begun = new Map<string, Opening & { next?: DraftStart }>();

  const pathOf = ({ accountId, workflowId }: DraftKey, ending: string) => {
    const name = hash('sha256', JSON.stringify([accountId, workflowId]));
    return join(folder, `${name}${ending}`);
  };
  const queueFileOf = (key: DraftKey) => pathOf(key, '.queue.json');
  /**
   * The draft file of older versions. These kept one draft for all unsaved canvases, under an empty
   * id.
   */
  const olderFileOf = (key: DraftKey) => pathOf(key, '.jsonl');

  function discard(key: DraftKey) {
    begun.delete(pathOf(key, ENDING));
    rmSync(pathOf(key, ENDING), { force: true });
    rmSync(olderFileOf(key), { force: true });
  }

  function readOlder(key: DraftKey): KeptDraft | undefined {
    const path = olderFileOf(key);
    const file = statSync(path, { throwIfNoEntry: false });
    if (!file) return undefined;
    const changes = linesOf(path) as KeptDraft['changes'];
    const { workflowId } = key;
    return { workflowId, openingId: '', isWhole: !workflowId, changes, begunAt: file.birthtimeMs };
  }

  const readQueue = (key: DraftKey) =>
    unlessMissing(() => readFileSync(queueFileOf(key), 'utf8')) ?? null;

  return {
    /**
     * Adds a change to a draft. Throws when the earlier changes are not in the file: the page then
     * has to send the whole draft.
     */
    append(key: DraftKey, { opening, draft, ...given }: DraftChange) {
      const path = pathOf(key, ENDING);
      const change = JSON.stringify({ version: opening.version, draft });
      const latest = begun.get(path);
      if (!given.start && latest?.id !== opening.id) {
        throw new Failure('The draft has to start anew', { code: 'DRAFT_UNKNOWN' });
      }
      const start = given.start ?? latest?.next;
      begun.delete(path);
      if (start) {
        const header = JSON.stringify({ ...key, openingId: opening.id, ...start });
        writeFileAtomic(path, `${header}\n${change}`);
      } else {
        appendFileSync(path, `\n${change}`);
      }
      begun.set(path, opening);
    },

    read: (key: DraftKey) => readDraft(pathOf(key, ENDING)) ?? readOlder(key),

    /** The drafts of canvases that the account has never saved, the latest first. */
    readUnsaved(accountId: string): KeptDraft[] {
      const names = unlessMissing(() => readdirSync(folder)) ?? [];
      // Files that a killed process left unfinished.
      for (const name of names.filter((one) => one.endsWith('.tmp'))) {
        rmSync(join(folder, name), { force: true });
      }
      const paths = names.filter((name) => name.endsWith(ENDING)).map((name) => join(folder, name));
      const unsaved = paths.flatMap((path) => {
        const draft = readDraft(path);
        if (draft?.accountId !== accountId || draft.base) return [];
        return { draft, keptAt: statSync(path).mtimeMs };
      });
      const latest = unsaved.sort((a, b) => b.keptAt - a.keptAt).map(({ draft }) => draft);
      return [...latest, readOlder({ accountId, workflowId: '' }) ?? []].flat();
    },

    /** Removes the changes that a save includes. Changes made after the saved version stay. */
    removeSavedChanges(key: DraftKey, saved: Opening, revision: number) {
      const path = pathOf(key, ENDING);
      const latest = begun.get(path);
      if (latest?.id === saved.id && latest.version > saved.version) return;
      discard(key);
      const base = { revision, openingId: saved.id };
      begun.set(path, { ...saved, next: { base, isWhole: false } });
    },

    discard,

    keepQueue(key: DraftKey, queue: string | null) {
      if (queue === null) return rmSync(queueFileOf(key), { force: true });
      mkdirSync(folder, { recursive: true });
      writeFileAtomic(queueFileOf(key), queue);
    },

    /**
     * Applies changes to the stored queue. Throws when they belong to another version of it: the
     * page then has to send the whole queue.
     */
    changeQueue(key: DraftKey, changes: LineChanges) {
      const queue = applyLineChanges(readQueue(key) ?? '', changes);
      if (queue === undefined) {
        throw new Failure('The queue has to start anew', { code: 'QUEUE_UNKNOWN' });
      }
      writeFileAtomic(queueFileOf(key), queue);
    },

    readQueue,

    /** The number of queued generations that will start when the project is opened. */
    countWaiting(key: DraftKey) {
      const jobs = parseJobs(readQueue(key));
      return jobs.filter((job) => job?.status === 'queued' && !job.held).length;
    },
  };
}

const parseJobs = (text: string | null) =>
  listOf<{ status?: string; held?: boolean } | null>(fieldsOf(parseJson(text)).queue);

function readDraft(path: string): (KeptDraft & DraftKey) | undefined {
  const [header, ...changes] = linesOf(path);
  return header && ({ ...header, changes } as KeptDraft & DraftKey);
}

function linesOf(path: string): object[] {
  const text = unlessMissing(() => readFileSync(path, 'utf8')) ?? '';
  // A line is broken if the application was killed while it wrote it.
  return text.split('\n').flatMap<object>((line) => asObject(parseJson(line)) ?? []);
}
