import { hashText } from '../../../shared/hash-text.ts';

/** Results are stored under the ids of their nodes, and no file can have a name of any length. */
const LONGEST_SLUG = 60;

/**
 * An id that reminds the agent of the name that it gave the node. The same call gives the same ids, so
 * that one that comes again finds its nodes there.
 */
export function createAgentNodeId(clientRef: string, callId: string) {
  const slug = clientRef
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .slice(0, LONGEST_SLUG)
    .replace(/^-|-$/g, '');
  const suffix = hashText(`${callId} ${clientRef}`).toString(16).padStart(8, '0');
  return `agent-${slug || 'node'}-${suffix}`;
}
