import { createAccountStore } from '../backend/kept-for-account.ts';

/** The hint for a node that a lesson blocks until it has the example prompt. */
export const USE_EXAMPLE_PROMPT = 'Use the example prompt to continue';

/** The node that can't be generated yet, because a lesson waits for its prompt. */
const useGate = createAccountStore<{ blockedNodeId?: string }>(() => ({}));

export const blockGeneration = (blockedNodeId: string | undefined) => {
  if (useGate.getState().blockedNodeId !== blockedNodeId) useGate.setState({ blockedNodeId });
};

export const isNodeGenerationBlocked = (nodeId: string) =>
  useGate.getState().blockedNodeId === nodeId;

export const useIsGenerationBlocked = (nodeId: string) =>
  useGate(({ blockedNodeId }) => blockedNodeId === nodeId);
