import { vi } from 'vitest';
import type { Envelope } from '../../shared/envelope.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { Canvas } from '../../src/document/store.ts';

type Ask = (name: string, payload: object) => Promise<Envelope<unknown> | undefined>;

/** The page's own types need a browser's; of its modules this is what the test uses. */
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

/** Outlives the page, like the browser's own. */
const memory = new Map<string, string>();
const localStorage = {
  getItem: (key: string) => memory.get(key) ?? null,
  setItem: (key: string, value: string) => memory.set(key, value),
};

export type Page = Awaited<ReturnType<typeof openPage>>;

/**
 * The page as the window runs it, without anything to look at: its canvas, its project, its queue.
 * Each has modules of its own, and hears nothing any more once its shell is dead.
 */
export async function openPage(ask: Ask, isAlive: () => boolean, workflowId?: string) {
  async function callShell(name: string, payload: object = {}) {
    if (!isAlive()) return never;
    const envelope = await ask(name, structuredClone(payload));
    if (!isAlive()) return never;
    if (envelope?.ok) return envelope.value;
    // As the shell answers when the process behind it ended again and again.
    const { message, ...details } = envelope ?? {
      message: 'Morlavex was interrupted. Try again.',
      code: 'INTERRUPTED',
      statusCode: 503,
    };
    throw Object.assign(new Error(message), details);
  }

  vi.resetModules();
  vi.doMock('../../src/backend/shell.ts', () => ({ callShell }));
  // What needs a screen or a loudspeaker.
  vi.doMock('../../src/generation/video-frames.ts', () => ({
    extractVideoFrameAt: async () => Promise.reject(new Error('There is no screen')),
    measureVideo: async () => undefined,
  }));
  vi.doMock('../../src/ui/sounds/ui-cues.ts', () => ({ playSuccessCue() {} }));
  vi.doMock('../../src/ui/alerts.tsx', () => ({ showAlert() {}, showNote: () => () => {} }));
  vi.doMock('../../src/models/available-models.ts', () => ({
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
  // The page asks for its orders every ten seconds, which would make hours of this.
  const inAHurry = (work: () => void, ms: number) => setInterval(work, ms / HURRY);
  vi.stubGlobal('setInterval', inAHurry);
  const [{ canvas }, { project }, queue] = await Promise.all([
    pageModule('document/store.ts'),
    pageModule('workflow/index.ts'),
    pageModule('queue/index.ts'),
  ]);
  if (!isAlive()) return never;
  project.watch();
  let resumed: Promise<unknown> = Promise.resolve();
  canvas.subscribe((state, before) => {
    if (state.openings === before.openings) return;
    // As the window does once it has drawn the canvas, with whatever was put back into it.
    resumed = Promise.resolve().then(queue.resumeGenerations);
  });
  await project.switchAccount('ada');
  if (workflowId && canvas.getState().workflowId !== workflowId) await project.open(workflowId);
  await resumed;
  return { canvas, project, ...queue, isAlive };
}
