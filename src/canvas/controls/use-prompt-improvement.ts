import { useSyncExternalStore } from 'react';
import {
  getPromptImprovement,
  getPromptImprovementFailure,
  subscribePromptImprovements,
} from '../../models/prompt-improvements.ts';

/** The running improvement of a node's prompt, and the error of the last one. */
export const usePromptImprovement = (id: string) => ({
  improvement: useSyncExternalStore(subscribePromptImprovements, () => getPromptImprovement(id)),
  failure: useSyncExternalStore(subscribePromptImprovements, () => getPromptImprovementFailure(id)),
});
