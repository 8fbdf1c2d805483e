import { useStore } from 'zustand';
import { assistant } from '../assistant.ts';
import type { AssistantState } from '../run/state.ts';

/** What a part of the panel needs of the open conversation. */
export const useConversation = <Selected>(select: (state: AssistantState) => Selected) =>
  useStore(assistant.store, select);
