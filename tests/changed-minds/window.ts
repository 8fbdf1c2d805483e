import type { Page } from 'playwright-core';
import { findImageModel, findVideoModel, PROVIDERS } from '../../shared/providers.ts';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import { belongsToOrder } from '../../shared/variation-jobs.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { captureAnswer, installFFmpeg, isServed } from '../kit/captured-orders.ts';
import { drawPicture, filmClip } from './media.ts';
import type { Seen, SeenOption } from './seen.ts';

type Fields = Record<string, unknown>;

type NodeField = 'id' | 'type' | 'parentIds' | 'status' | 'resultUrl';
export interface ListedNode extends Pick<WorkflowNode, NodeField> {
  /** It is in the queue until somebody presses "Generate". */
  isHeld: boolean;
}

/** An order that the window has sent. */
export interface SentOrder {
  request: Fields;
  /** What the service got. Empty if the backend has refused the order before it cost anything. */
  told: string;
  /** Why it was refused. */
  refusal?: string;
  isRefusedByService: boolean;
}

export const OWN_PROVIDERS = PROVIDERS.map(({ id }) => id).filter(
  (id) => isServed(id) && id !== 'google-vertex',
);

/** Lets the test be the shell of the page, and the person in front of it. */
export async function openWindow(page: Page) {
  let sent: SentOrder[] = [];
  let hasNoCredit = false;
  let hasFFmpeg = true;
  let held: (() => void)[] | undefined;
  let areUploadsSlow = false;
  const uploads = new Map<string, { end(): void; cancel(): void }>();
  let clipboard: Fields = {};
  const queues = new Map<string, string | null>();
  let lastAnswer: Promise<unknown> = Promise.resolve();

  /** The services of the tests look at one order at a time. */
  function inTurn<Value>(work: () => Promise<Value>) {
    const answer = lastAnswer.then(work);
    lastAnswer = answer.catch(() => {});
    return answer;
  }

  const capture = (request: Fields, isMeasured = true) =>
    inTurn(() => {
      installFFmpeg(isMeasured);
      return captureAnswer(request);
    }).then(
      ({ order: told, error }): SentOrder => ({
        request,
        told,
        refusal: told ? undefined : error,
        isRefusedByService: false,
      }),
      (error): SentOrder => ({
        request,
        told: '',
        refusal: String(error),
        isRefusedByService: true,
      }),
    );

  async function order(request: Fields) {
    const jobId = String(request.jobId);
    if (areUploadsSlow) {
      await new Promise<void>((end, refuse) => {
        uploads.set(jobId, { end, cancel: () => refuse(generationCancelled()) });
      });
    }
    const order = await capture(request, hasFFmpeg);
    sent.push(order);
    if (held) await new Promise<void>((deliver) => held?.push(deliver));
    if (order.refusal) throw new Error(order.refusal);
    if (hasNoCredit) throw new Error('The account has no credit left.');
    return makeResult(request);
  }

  const done = () => ({ success: true });
  const answers: Record<string, (payload: never) => unknown> = {
    'image-generation': order,
    'video-generation': order,
    'save-workflow': ({ id }: Fields) => ({
      success: true,
      id: id ?? 'project',
      revision: 2,
      updatedAt: '',
    }),
    'append-draft': done,
    'discard-draft': done,
    'keep-queue'({ workflowId, queue }: { workflowId: string; queue: string | null }) {
      queues.set(workflowId, queue);
      return done();
    },
    'read-queue': ({ workflowId }: { workflowId: string }) => queues.get(workflowId) ?? null,
    'withdraw-generation'({ jobId }: { jobId: string }) {
      const own = [...uploads].filter(([id]) => belongsToOrder(id, jobId));
      for (const [, { cancel }] of own) cancel();
      return { isWithdrawn: own.length > 0 };
    },
    'cancel-generation'({ jobId }: { jobId: string }) {
      const own = [...uploads].filter(([id]) => belongsToOrder(id, jobId));
      for (const [, { cancel }] of own) cancel();
      return { ...done(), stopped: own.length };
    },
    'list-library-assets': () => [],
    'recent-workflows': () => [],
    'save-media': ({ data }: Fields) => ({ ...done(), id: 'still', filename: 'still', url: data }),
    'generation-statuses': ({ nodes }: { nodes: unknown[] }) =>
      nodes.map(() => ({ status: 'none' })),
    'improve-prompt': ({ prompt, currentModelId }: Fields) => ({
      improvedPrompt: `${String(prompt).replace(/ \(for .*/, '')} (for ${currentModelId})`,
      recommendedModelIds: [],
    }),
    'write-clipboard'(content: Fields) {
      clipboard = content;
      return done();
    },
    'read-clipboard': () => ({ text: '', html: '', imageDataUrl: '', ...clipboard }),
  };

  await page.exposeFunction('askShell', async (name: string, payload: string) => {
    const answer = answers[name];
    try {
      if (!answer) throw new Error(`Nobody answers ${name}.`);
      return JSON.stringify({ ok: true, value: await answer(JSON.parse(payload) as never) });
    } catch (error) {
      return JSON.stringify({ ok: false, message: (error as Error).message, statusCode: 400 });
    }
  });

  /** Calls a function of the page's side. */
  const call = <Value = void>(name: string, ...given: unknown[]) =>
    page.evaluate<Value>(`person.${name}(${given.map((one) => JSON.stringify(one)).join()})`);
  const open = (testId: string) => call<SeenOption[]>('open', testId);
  const closeMenus = () => call('closeMenus');

  /** Opens the list of models, and answers the names of its groups. There is one for each payer. */
  const openModels = async () =>
    (await open('node-model-picker'))
      .map(({ testId }) => testId)
      .filter((testId) => testId.startsWith('model-picker-provider-'));

  await call('signIn');
  return {
    marks: await learnMarks(call),
    call,
    /** What a service gets for a request when everything is installed. */
    capture: (request: Fields) => capture(request),
    /** The orders since the last question. */
    takeSent() {
      const orders = sent;
      sent = [];
      return orders;
    },
    hasSent: (nodeId: string) => sent.some(({ request }) => request.nodeId === nodeId),
    setCredit(hasCredit: boolean) {
      hasNoCredit = !hasCredit;
    },
    setFFmpeg(isInstalled: boolean) {
      hasFFmpeg = isInstalled;
    },
    /** Holds back what is ordered from now on. */
    async hold() {
      held ??= [];
      await call('hold', true);
    },
    /** Lets the inputs of what is ordered from now on take long on their way to the service. */
    async slowUploads() {
      areUploadsSlow = true;
      await call('hold', true);
    },
    /** Delivers what was held back. */
    async deliver() {
      areUploadsSlow = false;
      for (const { end } of uploads.values()) end();
      uploads.clear();
      for (const deliver of held ?? []) deliver();
      held = undefined;
      await call('hold', false);
      await call('rest');
    },
    look: () => call<Seen>('look'),
    open,
    press: (testId: string) => call('press', testId),
    closeMenus,
    openModels,
    /** The models that are offered in the panel. */
    async listModels() {
      const ids: string[] = [];
      for (const group of await openModels()) {
        for (const { testId } of await open(group)) {
          ids.push(testId.replace(/^model-picker-option-[^-]+-/, ''));
        }
      }
      await closeMenus();
      return ids;
    },
    listNodes: () => call<ListedNode[]>('listNodes'),
    async reload() {
      const project = await call<object>('saveProject');
      await page.reload();
      await page.getByTestId('canvas-background').waitFor();
      await call('signIn');
      await call('openProject', project);
    },
  };
}

type Call = <Value = void>(name: string, ...given: unknown[]) => Promise<Value>;

/** The provider beside whose name each drawing stands in the lists of models. */
async function learnMarks(call: Call): Promise<ReadonlyMap<string, string>> {
  const marks = new Map<string, string>();
  await call('putKeys', OWN_PROVIDERS);
  for (const type of ['Image', 'Video']) {
    await call('run', `add${type}`, { nodeIds: [], point: { x: 600, y: 300 } });
    for (const { testId, mark } of await call<SeenOption[]>('open', 'node-model-picker')) {
      marks.set(mark, testId.replace('model-picker-provider-', ''));
    }
    await call('closeMenus');
  }
  return marks;
}

export type PlayedWindow = Awaited<ReturnType<typeof openWindow>>;

/** The media that the service makes: in the ordered shape, as far as it has one. */
async function makeResult({ variations = 1, aspectRatio, videoModel, imageModel }: Fields) {
  const [width = 1, height = 1] = String(aspectRatio ?? '')
    .split(/[:x]/)
    .map(Number);
  const shape = width > height ? 'wide' : width < height ? 'upright' : 'square';
  const model = findVideoModel(videoModel) ?? findImageModel(imageModel);
  const providerGeneration = { providerId: model?.provider, modelId: model?.id };
  if (videoModel) return { resultUrl: filmClip(shape), providerGeneration };
  const resultUrls = await Promise.all(
    Array.from({ length: Number(variations) }, () => drawPicture(shape)),
  );
  return { resultUrl: resultUrls[0], resultUrls, providerGeneration };
}
