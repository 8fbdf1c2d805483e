import { messageOf } from '../../shared/failure.ts';
import type { GenerationStatus } from '../../shared/generation-answers.ts';
import { canGenerateNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../canvas/store.ts';
import type { ChangeNode } from './node-changes.ts';
import { recoverGeneration, startOf } from './recovered-result.ts';

const ASK_EVERY = 10_000;
/** A large project asks for all of its nodes when it opens. */
const ASK_AT_ONCE = 6;

interface RecoveryDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  /** Whether a run of this window looks after the node. */
  isActive(nodeId: string): boolean;
  getStatus(nodeId: string, workflowId: string): Promise<GenerationStatus>;
  setLiveStatus(nodeId: string, status: GenerationStatus | undefined): void;
  keepLiveStatuses(nodeIds: ReadonlySet<string>): void;
  onResults(nodeId: string): void;
}

/** Finishes the generations that no run of this window finishes: after a restart, or a long wait. */
export function createGenerationRecovery(dependencies: RecoveryDependencies) {
  const { canvas, changeNode, isActive, getStatus, setLiveStatus } = dependencies;
  const askedAtOpening = new Set<string>();
  let isWatching = false;
  let followed = '';
  let timer: ReturnType<typeof setInterval> | undefined;

  async function check(nodeId: string) {
    const { workflowId, generation } = canvas.getState();
    const wasLoading = canvas.getNode(nodeId)?.status === 'loading';
    // What was asked during a run may be answered after it, and not know of it yet.
    const wasActive = isActive(nodeId);
    if (!workflowId) return;
    let answer: GenerationStatus;
    try {
      answer = await getStatus(nodeId, workflowId);
    } catch (error) {
      console.warn('[Recovery] Error checking status for node', nodeId, messageOf(error));
      return;
    }
    const node = canvas.getNode(nodeId);
    if (!node || canvas.getState().generation !== generation) return;
    const isLoading = node.status === 'loading';
    if (wasLoading && !isLoading) return;
    if (!wasActive && !isActive(nodeId)) {
      const patch = recoverGeneration(node, answer);
      if (patch) changeNode(nodeId, patch);
      if (patch?.resultUrl) dependencies.onResults(nodeId);
    }
    const isWaiting = canvas.getNode(nodeId)?.status === 'loading';
    setLiveStatus(nodeId, isWaiting && answer.status === 'pending' ? answer : undefined);
  }

  async function checkAll(nodeIds: string[]) {
    const next = async () => {
      for (let id = nodeIds.shift(); id; id = nodeIds.shift()) await check(id);
    };
    await Promise.all(Array.from({ length: ASK_AT_ONCE }, next));
  }

  const loadingNodeIds = () =>
    canvas
      .getState()
      .nodes.filter((node) => node.status === 'loading' && canGenerateNode(node))
      .map(({ id }) => id);

  function follow() {
    const ids = loadingNodeIds();
    if (ids.join() === followed) return;
    followed = ids.join();
    clearInterval(timer);
    dependencies.keepLiveStatuses(new Set(ids));
    if (ids.length === 0) return;
    timer = setInterval(() => checkAll(loadingNodeIds()), ASK_EVERY);
    checkAll(ids);
  }

  function watch() {
    if (isWatching) return;
    isWatching = true;
    canvas.subscribe((state, before) => {
      if (state.nodes !== before.nodes) follow();
    });
  }

  return {
    watch,

    /**
     * Leaves a queued node to the request that an earlier session may have sent for it. False when
     * the backend knows of none, so that it still has to be sent.
     */
    async takeUp(nodeId: string, askedAt: number) {
      const { workflowId, generation } = canvas.getState();
      const answer = workflowId && (await getStatus(nodeId, workflowId).catch(() => undefined));
      if (canvas.getState().generation !== generation) return true;
      if (canvas.getNode(nodeId)?.status !== 'queued') return true;
      if (!answer || !(startOf(answer) >= askedAt)) return false;
      changeNode(nodeId, { status: 'loading', generationStartTime: askedAt });
      return true;
    },

    /** Finds what finished, failed or still goes on since the project was open the last time. */
    async resume() {
      watch();
      follow();
      const { workflowId, nodes } = canvas.getState();
      if (!workflowId) return;
      const keyOf = ({ id }: WorkflowNode) => `${workflowId}:${id}`;
      const unknown = nodes.filter(
        (node) => canGenerateNode(node) && !askedAtOpening.has(keyOf(node)),
      );
      for (const node of unknown) askedAtOpening.add(keyOf(node));
      await checkAll(unknown.filter(({ status }) => status !== 'loading').map(({ id }) => id));
    },
  };
}
