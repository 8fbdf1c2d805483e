import { createHash } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasDraft } from '../../shared/draft.ts';
import { unlessMissing, writeFileAtomic } from '../utils/files.ts';

interface DraftLine {
  version: number;
  draft: CanvasDraft;
}

export interface DraftKey {
  accountId: string;
  /** Nothing for a canvas that was never saved. */
  workflowId?: string;
}

export type DraftStore = ReturnType<typeof createDraftStore>;

/**
 * Keeps what was typed and moved since the last save, should the application end without one, and
 * beside it what the project's queue still has to generate.
 */
export function createDraftStore(folder: string) {
  const pathOf = ({ accountId, workflowId = '' }: DraftKey, ending: string) => {
    const name = createHash('sha256')
      .update(JSON.stringify([accountId, workflowId]))
      .digest('hex');
    return join(folder, `${name}.${ending}`);
  };
  const fileOf = (key: DraftKey) => pathOf(key, 'jsonl');
  const queueFileOf = (key: DraftKey) => pathOf(key, 'queue.json');

  function read(key: DraftKey): DraftLine[] {
    const text = unlessMissing(() => readFileSync(fileOf(key), 'utf8')) ?? '';
    return text.split('\n').flatMap((line) => {
      try {
        return line ? (JSON.parse(line) as DraftLine) : [];
      } catch {
        // The application was killed while it wrote this line.
        return [];
      }
    });
  }

  return {
    append(key: DraftKey, version: number, draft: CanvasDraft) {
      mkdirSync(folder, { recursive: true });
      // The line break first: it also ends a line that was cut off.
      appendFileSync(fileOf(key), `\n${JSON.stringify({ version, draft })}`);
    },

    read: (key: DraftKey) => read(key).map(({ draft }) => draft),

    /** The canvas was saved as it was at this version: only what came later stays. */
    settle(key: DraftKey, savedAs: DraftKey, version: number) {
      const later = read(key).filter((line) => line.version > version);
      if (later.length > 0) {
        writeFileAtomic(fileOf(savedAs), later.map((line) => JSON.stringify(line)).join('\n'));
      }
      if (later.length === 0 || fileOf(key) !== fileOf(savedAs)) {
        rmSync(fileOf(key), { force: true });
      }
    },

    discard: (key: DraftKey) => rmSync(fileOf(key), { force: true }),

    keepQueue(key: DraftKey, queue: string | null) {
      if (queue === null) return rmSync(queueFileOf(key), { force: true });
      mkdirSync(folder, { recursive: true });
      writeFileAtomic(queueFileOf(key), queue);
    },

    readQueue: (key: DraftKey) =>
      unlessMissing(() => readFileSync(queueFileOf(key), 'utf8')) ?? null,
  };
}
