import { hashText } from '../../../shared/hash-text.ts';

/**
 * The name's longest part in an id. Result files are named after their node, and file names have a
 * limit.
 */
const LONGEST_SLUG = 60;

/**
 * Creates a node id that contains the agent's own name for the node. The same call always gives the same
 * ids, so that a repeated call finds its nodes.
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
