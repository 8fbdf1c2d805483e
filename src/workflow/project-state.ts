import { createStore } from 'zustand/vanilla';

interface Trouble {
  kind: 'failed' | 'changed-elsewhere';
  message: string;
}

export interface ProjectState {
  accountId: string | undefined;
  /** The account's canvas is on its way. */
  isOpening: boolean;
  /**
   * Whether the account had a canvas when it came; unknown before that one is open, and for as long as
   * it can't be opened.
   */
  hadCanvas: boolean | undefined;
  isSaving: boolean;
  lastSavedAt: number | undefined;
  /** Why the canvas could not be saved; `changed-elsewhere` waits for a decision. */
  trouble: Trouble | undefined;
  /** The latest changes are in the project's file or at least in a draft, as far as is known. */
  isKept: boolean;
  /** Somebody is asked whether the account may go, and what is kept nowhere with it. */
  decideOnLoss: ((isAccepted: boolean) => void) | undefined;
}

export type ProjectStore = ReturnType<typeof createProjectStore>;

export const createProjectStore = () =>
  createStore<ProjectState>(() => ({
    accountId: undefined,
    isOpening: false,
    hadCanvas: undefined,
    isSaving: false,
    lastSavedAt: undefined,
    trouble: undefined,
    isKept: true,
    decideOnLoss: undefined,
  }));
