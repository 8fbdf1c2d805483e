import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import { LONGEST_ATTACHED_TEXT, listShownNodes } from '../../../shared/agent/shown-prompts.ts';
import { resultUrlsOf } from '../../document/results/image-results.ts';
import { mediaUrlKey } from '../../document/results/media-key.ts';
import type { Canvas } from '../../document/store.ts';

interface KnownNode {
  prompt: string | undefined;
  /** What the agent was shown of a prompt that was too long for it. */
  beginning?: string;
  /** Whether it has been told the rest since. */
  isRestTold?: boolean;
  /** The addresses of its results, of which the person may show another one. */
  results: readonly string[];
  /** The agent has queued the node itself, so it expects a new result. */
  isQueued: boolean;
  /**
   * The agent's answer that was told of a newer prompt or result. All of its calls hear the same, since it
   * was written before.
   */
  promptToldTo?: string;
  resultToldTo?: string;
}

export type KnownNodes = ReturnType<typeof createKnownNodes>;

/** Remembers how one agent knows the nodes, since others may have changed them meanwhile. */
export function createKnownNodes(canvas: Canvas) {
  let { openings } = canvas.getState();
  const nodes = new Map<string, KnownNode>();

  function current() {
    if (openings !== canvas.getState().openings) nodes.clear();
    openings = canvas.getState().openings;
    return nodes;
  }

  function resultsOf(nodeId: string) {
    const node = canvas.getNode(nodeId);
    return node ? resultUrlsOf(node) : [];
  }

  function noteResults(nodeIds: readonly string[], more: Partial<KnownNode>) {
    for (const id of nodeIds) {
      const read = current().get(id) ?? { prompt: canvas.getNode(id)?.prompt, isQueued: false };
      nodes.set(id, { ...read, results: resultsOf(id), ...more });
    }
  }

  /** Whether somebody else has generated the node, so that the agent would pay for the same again. */
  function hasNewerResult(nodeId: string, answerId: string) {
    const known = current().get(nodeId);
    if (!known || known.isQueued || canvas.getNode(nodeId)?.status !== 'success') return false;
    const files = known.results.map(mediaUrlKey);
    const isNews = resultsOf(nodeId).some((address) => !files.includes(mediaUrlKey(address)));
    return isNews || known.resultToldTo === answerId;
  }

  /** Called when the agent reads or changes these nodes. Of some prompts, it may read only the beginning. */
  function note(nodeIds: readonly string[], beginnings: ReadonlyMap<string, string> = new Map()) {
    const known = current();
    for (const id of nodeIds) {
      const { prompt } = canvas.getNode(id) ?? {};
      const beginning = beginnings.get(id);
      known.set(id, { prompt, beginning, results: resultsOf(id), isQueued: false });
    }
  }

  return {
    note,

    /**
     * Called when the agent is told about the canvas, which leaves out the ends of long prompts, and about
     * the attached nodes.
     */
    noteShownCanvas(context: AgentCanvasContext, attachedIds: readonly string[] = []) {
      const shown = new Map(listShownNodes(context).map((one) => [one.node.id, one]));
      const beginnings = context.nodes.flatMap(({ id, type, prompt: whole = '' }) => {
        const { isCut = true, prompt = '' } = shown.get(id) ?? {};
        const isAttachedWhole =
          type === 'Text' && whole.length <= LONGEST_ATTACHED_TEXT && attachedIds.includes(id);
        return isCut && !isAttachedWhole ? [[id, prompt] as const] : [];
      });
      note(
        context.nodes.map(({ id }) => id),
        new Map(beginnings),
      );
    },

    /** Called when the agent has ordered these nodes, so that it expects new results. */
    noteOrderedNodes: (nodeIds: readonly string[]) =>
      noteResults(nodeIds, { isQueued: true, resultToldTo: undefined }),

    /** Called when the person has allowed a call, and sees its nodes as they are now. */
    noteAllowedNodes: (nodeIds: readonly string[]) =>
      noteResults(nodeIds, { isQueued: false, resultToldTo: undefined }),

    /**
     * What the agent has to know before it replaces the node's prompt by this text, if it hasn't read the
     * present one whole.
     */
    describeUnreadPrompt(nodeId: string, text: string, answerId: string) {
      const known = current().get(nodeId);
      const prompt = canvas.getNode(nodeId)?.prompt;
      if (!known || !prompt) return undefined;
      const { beginning, isRestTold, promptToldTo } = known;
      const isChanged = known.prompt !== prompt;
      const isCut = beginning !== undefined && (!isRestTold || breaksOff(beginning, prompt, text));
      if (!isChanged && !isCut && promptToldTo !== answerId) return undefined;
      nodes.set(nodeId, { ...known, prompt, isRestTold: true, promptToldTo: answerId });
      const reason = isChanged
        ? `The prompt of node ${nodeId} has changed since you read it`
        : `You have not read the whole prompt of node ${nodeId}`;
      return `${reason}, so it was left as it is. Build on these words instead: ${JSON.stringify(prompt)}`;
    },

    hasNewerResult,

    /** Called when an answer was told of the newer results of these nodes. The next one means further ones. */
    noteToldResults: (nodeIds: readonly string[], answerId: string) =>
      noteResults(nodeIds, { resultToldTo: answerId }),
  };
}

/** Whether a text goes on from the beginning that the agent was shown, as if the prompt ended there. */
function breaksOff(beginning: string, prompt: string, text: string) {
  const place = text.indexOf(beginning.trim());
  const continuation = prompt.slice(0, beginning.length + 20).trim();
  return place >= 0 && !text.startsWith(continuation, place);
}
