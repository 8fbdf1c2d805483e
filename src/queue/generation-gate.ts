import { createAccountStore } from '../backend/kept-for-account.ts';

/** Says how a node that is held back gets on. */
export const HELD_BACK = 'Use the example prompt to continue';

/** The node that may not be generated yet: a lesson waits for its words. */
const useGate = createAccountStore<{ blockedNodeId?: string }>(() => ({}));

export const blockGeneration = (blockedNodeId: string | undefined) => {
  if (useGate.getState().blockedNodeId !== blockedNodeId) useGate.setState({ blockedNodeId });
};

export const isNodeGenerationBlocked = (nodeId: string) =>
  useGate.getState().blockedNodeId === nodeId;

export const useIsGenerationBlocked = (nodeId: string) =>
  useGate(({ blockedNodeId }) => blockedNodeId === nodeId);
