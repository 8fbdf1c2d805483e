import { cpSync, mkdirSync, readdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { vi } from 'vitest';
import { createMessageRegistry } from '../../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../../server/ipc/message-telemetry.ts';
import { createWorkflowBlueprintIpcHandlers } from '../../server/ipc/workflow-blueprint-handlers.ts';
import { createDraftStore } from '../../server/services/library/draft-store.ts';
import { createLibraryFolders } from '../../server/services/library/library-dir.ts';
import type { StoredDocument, WorkflowDocument } from '../../shared/library-documents.ts';
import type { Canvas } from '../../src/document/store.ts';
import type { Random } from './random.ts';

/** The parts of the page's project module that the tests use. Its own types need those of a browser. */
interface PageProject {
  store: { getState(): { trouble?: { kind: string } } };
  switchAccount(accountId: string | undefined): Promise<void>;
  watch(): () => void;
  save(): Promise<unknown>;
  open(workflowId: string): Promise<boolean>;
  startNew(): Promise<boolean>;
  discardAndStartNew(): Promise<void>;
  remove(workflowId: string): Promise<void>;
  resolveConflict(choice: 'reload' | 'copy'): Promise<boolean>;
}

const account = { id: 'ada', email: 'ada@example.com', displayName: '', photoURL: '' };
const pageModule = (path: string) => import(new URL(`../../src/${path}`, import.meta.url).pathname);
/** A change is certainly in its draft by then. */
export const DRAFTED_AFTER_MS = 700;
const never = new Promise<never>(() => {});

/** The ids of the projects in a folder, sorted so that the order is the same on every computer. */
export const idsIn = (folder: string) =>
  readdirSync(folder)
    .flatMap((name) => (name.endsWith('.json') ? name.slice(0, -'.json'.length) : []))
    .sort();

/** The visible content of a canvas as a text: its title, its view and its nodes. */
export const looksOf = ({ title, viewport, nodes }: Record<string, unknown>) =>
  JSON.stringify([
    title,
    viewport,
    (nodes as StoredDocument[]).map(({ id, prompt }) => [id, prompt]),
  ]);

/**
 * Runs pages and the real stores on a library folder, with a fake clock. Requests take a moment, and
 * some answers to saves are lost, as after a crash.
 */
export function createProjectWorld(folder: string, random: Random) {
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'],
    now: Date.UTC(2027, 0, 1),
  });
  const libraryDir = join(folder, 'library');
  const workflowsDir = join(libraryDir, 'workflows');
  createLibraryFolders(libraryDir);
  const request = createMessageRegistry({
    handlers: createWorkflowBlueprintIpcHandlers({
      libraryDir,
      drafts: createDraftStore(join(folder, 'drafts')),
      sanitizeNodes: (nodes) => nodes,
      getActiveAccount: () => account,
    }),
    telemetry: createMessageTelemetry(),
  });
  const lastProjects = pageModule('workflow/testing.ts').then((page) => page.createLastProjects());

  const fileOf = (id: string) => join(workflowsDir, `${id}.json`);
  function textOf(id: string | undefined) {
    try {
      return readFileSync(fileOf(id ?? ''), 'utf8');
    } catch {
      return undefined;
    }
  }
  /** Sets the dates of the project files to the fake time, which is later than the real one. */
  function date() {
    const now = new Date();
    for (const name of readdirSync(workflowsDir)) utimesSync(join(workflowsDir, name), now, now);
  }
  const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

  /** Advances the clock until the promise is settled. */
  async function finish<Result>(promise: Promise<Result>): Promise<Result> {
    let isDone = false;
    const settled = promise.finally(() => {
      isDone = true;
    });
    settled.catch(() => {});
    while (!isDone) {
      await vi.advanceTimersByTimeAsync(5);
      await setImmediate();
    }
    return settled;
  }

  async function openWindow() {
    let isOpen = true;
    /** The contents of the project files that this window has read or written, by project id. */
    const known = new Map<string, (string | undefined)[]>();
    const overwritten: string[] = [];
    let line: Promise<unknown> = Promise.resolve();

    async function answer(name: string, payload: StoredDocument) {
      await pause(random.between(1, 30));
      if (!isOpen) return never;
      const isSave = name === 'save-workflow';
      const id = String(isSave ? payload.id : payload.workflowId);
      const before = textOf(id);
      const answered = structuredClone(await request(name, payload));
      if (!answered.ok || !(isSave || name === 'get-workflow')) return answered;
      const files = known.get(id) ?? [];
      if (isSave && before !== undefined && !files.includes(before)) overwritten.push(id);
      known.set(id, [...files, textOf(id)]);
      return answered;
    }

    const page = Object.assign(new EventTarget(), {
      morlavex: {
        async invoke(name: string, payload: string) {
          const sent: StoredDocument = JSON.parse(payload);
          const answered = line.then(() => answer(name, sent));
          line = answered;
          const result = await answered;
          await pause(random.between(1, 30));
          if (!isOpen) return never;
          if (name !== 'save-workflow' || random.chance(0.9)) {
            return JSON.stringify(result);
          }
          const message = 'Interrupted. Try again.';
          return JSON.stringify({ ok: false, message, code: 'INTERRUPTED' });
        },
      },
    });
    vi.stubGlobal('window', page);
    const { createCanvas } = await pageModule('document/store.ts');
    const { createProject } = await pageModule('workflow/project.ts');
    const { shellLibrary } = await pageModule('workflow/shell-library.ts');
    const canvas: Canvas = createCanvas();
    const project: PageProject = createProject(canvas, {
      ...shellLibrary,
      ...(await lastProjects),
    });

    const looks = () => looksOf({ ...canvas.getDocument() });
    let left: string | undefined;
    let seen = [{ at: Date.now(), looks: looks() }];
    canvas.subscribe((state, before) => {
      if (state.openings !== before.openings) {
        seen = [];
        left = before.workflowId;
      }
      seen.push({ at: Date.now(), looks: looks() });
    });
    const isEmpty = (state?: { looks: string }) => state?.looks.endsWith(',[]]');
    const isInDraft = (index: number) => seen[index + 1]!.at - seen[index]!.at >= DRAFTED_AFTER_MS;
    project.watch();
    await finish(project.switchAccount(account.id));

    return {
      canvas,
      project,
      looks,
      isAsked: () => project.store.getState().trouble?.kind === 'changed-elsewhere',
      overwritten,
      /** Whether the project's file is unchanged since this window last read or wrote it. */
      knowsFile: (id: string) => known.get(id)?.at(-1) === textOf(id),
      /** The id of the project that was open before this one. */
      left: () => left,
      /** Forgets the file that this window has read, because it now shows something else. */
      forget: (id: string) => known.delete(id),
      /**
       * The states in which the canvas can come back. Changes of the last `moment` ms can be lost, and an
       * emptied canvas is stored only when the person saves it.
       */
      lastLooks(moment: number) {
        let first = Math.max(
          0,
          seen.findLastIndex(({ at }) => at <= Date.now() - moment),
        );
        if (isEmpty(seen[first]) || isEmpty(seen.at(-1))) {
          while (first > 0 && (isEmpty(seen[first]) || !isInDraft(first))) first -= 1;
        }
        return seen.slice(first).map((one) => one.looks);
      },
      async close() {
        page.dispatchEvent(new Event('pagehide'));
        await vi.advanceTimersByTimeAsync(500);
        this.kill();
      },
      kill() {
        isOpen = false;
        vi.clearAllTimers();
      },
    };
  }

  return {
    openWindow,
    finish,
    textOf,
    workflowsDir,
    ids: () => idsIn(workflowsDir),
    contentOf: (id: string) => JSON.parse(textOf(id) ?? '{}') as WorkflowDocument,
    wait: (ms: number) => vi.advanceTimersByTimeAsync(ms),
    sleep(ms: number) {
      vi.setSystemTime(Date.now() + ms);
      date();
    },
    /** Copies the current projects, as a backup or another computer does. */
    copyLibrary(name: string) {
      const copy = join(folder, name);
      mkdirSync(copy, { recursive: true });
      cpSync(workflowsDir, copy, { recursive: true });
      return copy;
    },
  };
}
