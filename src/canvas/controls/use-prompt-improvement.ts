import { useSyncExternalStore } from 'react';
import {
  getPromptImprovement,
  getPromptImprovementFailure,
  subscribePromptImprovements,
} from '../../models/prompt-improvements.ts';

/** What becomes of a node's prompt; also a panel that opens in the middle of it knows. */
export const usePromptImprovement = (id: string) => ({
  improvement: useSyncExternalStore(subscribePromptImprovements, () => getPromptImprovement(id)),
  failure: useSyncExternalStore(subscribePromptImprovements, () => getPromptImprovementFailure(id)),
});
