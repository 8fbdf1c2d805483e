import { createStore } from 'zustand/vanilla';

interface Trouble {
  kind: 'failed' | 'changed-elsewhere';
  message: string;
}

export interface ProjectState {
  accountId: string | undefined;
  /** Whether the account's canvas is being loaded. */
  isOpening: boolean;
  /** Whether the account had a saved canvas when it signed in. Undefined until that canvas is open. */
  hadCanvas: boolean | undefined;
  isSaving: boolean;
  lastSavedAt: number | undefined;
  /** Why the canvas could not be saved. `changed-elsewhere` needs a decision by the person. */
  trouble: Trouble | undefined;
  /** Whether the latest changes are stored, in the project or in a draft. */
  isKept: boolean;
  /** Set while the person is asked whether to sign out and lose unsaved changes. */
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
