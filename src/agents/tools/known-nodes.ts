import { cutText } from '../../../shared/cut-text.ts';
import { resultUrlsOf } from '../../document/results/image-results.ts';
import { mediaUrlKey } from '../../document/results/media-key.ts';
import type { Canvas } from '../../document/store.ts';

interface KnownNode {
  prompt: string | undefined;
  /** The files of its results, of which the person may show another one. */
  results: readonly string[];
  /** The agent has queued the node itself, so it expects a new result. */
  isQueued: boolean;
  /** The call that was told of a newer prompt or result. When it is repeated, it hears the same. */
  promptToldBy?: string;
  resultToldBy?: string;
}

/** How much of a changed prompt the agent is told. */
const LONGEST_PROMPT = 4000;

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

  return {
    /** Called when the agent reads, changes or queues these nodes. */
    note(nodeIds: readonly string[], { isQueued = false } = {}) {
      const known = current();
      for (const id of nodeIds) {
        const prompt = canvas.getNode(id)?.prompt;
        known.set(id, { prompt, results: resultsOf(id), isQueued });
      }
    },

    /** What the agent has to know before it replaces the node's prompt, if that has changed. */
    describeNewerPrompt(nodeId: string, callId: string) {
      const known = current().get(nodeId);
      const prompt = canvas.getNode(nodeId)?.prompt;
      const isNews = known && (known.prompt !== prompt || known.promptToldBy === callId);
      if (!isNews || !prompt) return undefined;
      nodes.set(nodeId, { ...known, prompt, promptToldBy: callId });
      return `The prompt of node ${nodeId} has changed since you read it, so it was left as it is. Build on these words instead: ${JSON.stringify(cutText(prompt, LONGEST_PROMPT))}`;
    },

    /** Whether somebody else has generated the node, so that the agent would pay for the same again. */
    hasNewerResult(nodeId: string, callId: string) {
      const known = current().get(nodeId);
      if (!known || known.isQueued || canvas.getNode(nodeId)?.status !== 'success') return false;
      const results = resultsOf(nodeId);
      const isNews =
        results.some((file) => !known.results.includes(file)) || known.resultToldBy === callId;
      if (isNews) nodes.set(nodeId, { ...known, results, resultToldBy: callId });
      return isNews;
    },
  };
}
