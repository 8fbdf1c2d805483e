import { createStore } from 'zustand/vanilla';
import type { TutorialStepId } from '../quickstart.ts';
import { createTutorialRecord, type TutorialRecord } from './tutorial-record.ts';

export type TutorialEvent =
  | 'started'
  | 'restarted'
  | 'step_viewed'
  | 'step_completed'
  | 'completed'
  | 'skipped'
  | 'dropped_off';
export type TutorialPlace = TutorialStepId | 'welcome' | 'blank_canvas';
export type TrackTutorial = (event: TutorialEvent, place: TutorialPlace | '') => void;

/** Stored once the account has closed the welcome, until it signs out. */
export const WELCOME_DISMISSED = 'morlavex.welcome-dismissed.v1';

/** The state of the tutorial in this window. */
export interface TutorialStoreState {
  accountId: string | undefined;
  record: TutorialRecord;
  /** The id of the practice canvas. Undefined once it has become an ordinary canvas. */
  practiceId: string | undefined;
  /** Why the last attempt to start or leave a lesson has failed. */
  error: string | undefined;
  /** The completed step that the person is looking at again. */
  reviewedStepId: TutorialStepId | undefined;
  isWelcomeDismissed: boolean;
  isStarting: boolean;
}

export type TutorialStore = ReturnType<typeof createTutorialStore>;

export const createTutorialStore = () =>
  createStore<TutorialStoreState>(() => ({
    accountId: undefined,
    record: createTutorialRecord(),
    practiceId: undefined,
    error: undefined,
    reviewedStepId: undefined,
    isWelcomeDismissed: false,
    isStarting: false,
  }));

export const now = () => new Date().toISOString();
