import { resultUrlsOf } from '../../document/results/image-results.ts';
import { mediaUrlKey } from '../../document/results/media-key.ts';
import type { Canvas } from '../../document/store.ts';

interface KnownNode {
  prompt: string | undefined;
  /** The agent has seen only the beginning of the prompt, or nothing of it. */
  isPromptCut?: boolean;
  /** The files of its results, of which the person may show another one. */
  results: readonly string[];
  /** The agent has queued the node itself, so it expects a new result. */
  isQueued: boolean;
  /** The call that was told of a newer prompt or result. When it is repeated, it hears the same. */
  promptToldBy?: string;
  resultToldBy?: string;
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
    return node ? resultUrlsOf(node).map(mediaUrlKey) : [];
  }

  function noteResults(nodeIds: readonly string[], more: Partial<KnownNode>) {
    for (const id of nodeIds) {
      const read = current().get(id) ?? { prompt: canvas.getNode(id)?.prompt, isQueued: false };
      nodes.set(id, { ...read, results: resultsOf(id), ...more });
    }
  }

  /** Whether somebody else has generated the node, so that the agent would pay for the same again. */
  function hasNewerResult(nodeId: string, callId: string) {
    const known = current().get(nodeId);
    if (!known || known.isQueued || canvas.getNode(nodeId)?.status !== 'success') return false;
    const isNews = resultsOf(nodeId).some((file) => !known.results.includes(file));
    return isNews || known.resultToldBy === callId;
  }

  return {
    /** Called when the agent reads or changes these nodes. Of the cut prompts, it has read only the beginning. */
    note(nodeIds: readonly string[], { cutPrompts = [] }: { cutPrompts?: readonly string[] } = {}) {
      const known = current();
      for (const id of nodeIds) {
        const prompt = canvas.getNode(id)?.prompt;
        const isPromptCut = cutPrompts.includes(id);
        known.set(id, { prompt, isPromptCut, results: resultsOf(id), isQueued: false });
      }
    },

    /** Called when the agent has ordered these nodes, so that it expects new results. */
    noteOrderedNodes: (nodeIds: readonly string[]) =>
      noteResults(nodeIds, { isQueued: true, resultToldBy: undefined }),

    /** Called when the person has allowed a call, and sees its nodes as they are now. */
    noteAllowedNodes: (nodeIds: readonly string[]) =>
      noteResults(nodeIds, { isQueued: false, resultToldBy: undefined }),

    /**
     * What the agent has to know before it replaces the node's prompt, if it hasn't read the present one
     * whole.
     */
    describeUnreadPrompt(nodeId: string, callId: string) {
      const known = current().get(nodeId);
      const prompt = canvas.getNode(nodeId)?.prompt;
      const isNews =
        known && (known.prompt !== prompt || known.isPromptCut || known.promptToldBy === callId);
      if (!isNews || !prompt) return undefined;
      nodes.set(nodeId, { ...known, prompt, isPromptCut: false, promptToldBy: callId });
      const reason =
        known.prompt === prompt
          ? `You have not read the whole prompt of node ${nodeId}`
          : `The prompt of node ${nodeId} has changed since you read it`;
      return `${reason}, so it was left as it is. Build on these words instead: ${JSON.stringify(prompt)}`;
    },

    hasNewerResult,

    /** Called when a call was told of the newer results. The next call means further ones. */
    noteToldResults(nodeIds: readonly string[], callId: string) {
      const told = nodeIds.filter((id) => hasNewerResult(id, callId));
      noteResults(told, { resultToldBy: callId });
    },
  };
}
