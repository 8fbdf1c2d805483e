import { useStore } from 'zustand';
import { assistant } from '../assistant.ts';
import type { AssistantState } from '../run/state.ts';

/** Reads a part of the open conversation's state. */
export const useConversation = <Selected>(select: (state: AssistantState) => Selected) =>
  useStore(assistant.store, select);
