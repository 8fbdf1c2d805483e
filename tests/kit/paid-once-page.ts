import { vi } from 'vitest';
import type { Envelope } from '../../shared/envelope.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { Canvas } from '../../src/document/store.ts';
import type { QueueState } from '../../src/queue/queue-job.ts';

type Ask = (name: string, payload: object) => Promise<Envelope<unknown> | undefined>;

/** The parts of the page's modules that the tests use. Their own types need those of a browser. */
interface PageModules {
  'document/store.ts': { canvas: Canvas };
  'workflow/index.ts': {
    project: {
      watch(): () => void;
      switchAccount(accountId: string): Promise<void>;
      open(workflowId: string): Promise<boolean>;
      save(): Promise<{ id: string } | undefined>;
    };
  };
  'queue/index.ts': {
    generationQueue: { store: { getState(): QueueState } };
    generateNode(nodeId: string): { ok: boolean };
    cancelGeneration(nodeId: string): void;
    resumeGenerations(): Promise<void>;
  };
}

const pageModule = <Path extends keyof PageModules>(path: Path): Promise<PageModules[Path]> =>
  import(new URL(`../../src/${path}`, import.meta.url).pathname);

const never = new Promise<never>(() => {});
const { setInterval } = globalThis;
const HURRY = 10;

/** The content of the storage, which stays when the page is closed. */
const memory = new Map<string, string>();
const localStorage = {
  getItem: (key: string) => memory.get(key) ?? null,
  setItem: (key: string, value: string) => memory.set(key, value),
};

export type Page = Awaited<ReturnType<typeof openPage>>;

/**
 * Opens a page without its interface: only the canvas, the project and the queue. Each page loads its
 * own modules, and gets no more answers once its shell was killed.
 */
export async function openPage(ask: Ask, isAlive: () => boolean, workflowId?: string) {
  async function callShell(name: string, payload: object = {}) {
    if (!isAlive()) return never;
    const envelope = await ask(name, structuredClone(payload));
    if (!isAlive()) return never;
    if (envelope?.ok) return envelope.value;
    // This is the shell's answer when the process behind it has crashed several times.
    const { message, ...details } = envelope ?? {
      message: 'Morlavex was interrupted. Try again.',
      code: 'INTERRUPTED',
      statusCode: 503,
    };
    throw Object.assign(new Error(message), details);
  }

  vi.resetModules();
  vi.doMock('../../src/backend/shell.ts', async (importOriginal) => ({
    ...(await importOriginal<object>()),
    callShell,
  }));
  // These modules need a screen or a loudspeaker.
  vi.doMock('../../src/generation/video-frames.ts', () => ({
    extractVideoFrameAt: async () => Promise.reject(new Error('There is no screen')),
    measureVideo: async () => undefined,
    measureSource: async () => undefined,
  }));
  vi.doMock('../../src/ui/sounds/ui-cues.ts', () => ({ playSuccessCue() {} }));
  vi.doMock('../../src/ui/alerts.tsx', () => ({ showAlert() {}, showNote: () => () => {} }));
  vi.doMock('../../src/models/active-models.ts', async (importOriginal) => ({
    ...(await importOriginal<object>()),
    getActiveModelIds: () => new Set(ALL_MODEL_IDS),
  }));
  vi.stubGlobal('localStorage', localStorage);
  const morlavex = { reportChangesKept() {} };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { morlavex }));
  vi.stubGlobal(
    'Image',
    class {
      onerror?: () => void;
      set src(_: string) {
        this.onerror?.();
      }
    },
  );
  // Shortens the page's pauses between status requests, because the test would take hours.
  const inAHurry = (work: () => void, ms: number) => setInterval(work, ms / HURRY);
  vi.stubGlobal('setInterval', inAHurry);
  const [{ canvas }, { project }, queue] = await Promise.all([
    pageModule('document/store.ts'),
    pageModule('workflow/index.ts'),
    pageModule('queue/index.ts'),
  ]);
  if (!isAlive()) return never;
  project.watch();
  canvas.subscribe((state, before) => {
    if (state.openings === before.openings) return;
    // The window does this after it has drawn the canvas with its restored draft.
    void Promise.resolve().then(queue.resumeGenerations);
  });
  await project.switchAccount('ada');
  if (workflowId && canvas.getState().workflowId !== workflowId) await project.open(workflowId);
  return { canvas, project, ...queue, isAlive };
}
