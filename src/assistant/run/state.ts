import { createStore } from 'zustand/vanilla';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import type { CallTarget } from '../../agents/canvas-tools.ts';
import { AGENT_MODEL_OPTIONS } from '../agent-models.ts';
import type { AgentChatMessage } from '../trace/messages.ts';
import type { ProgressTask } from '../trace/progress.ts';
import type { ToolCard } from '../trace/tool-cards.ts';

/** A message of the person with its attachments. */
export interface Turn {
  text: string;
  attachments: readonly AgentRunAttachment[];
  /**
   * For an edited message: the id of the message that it replaces, together with everything after it.
   */
  replaces?: string;
}

/** The person's settings for the assistant. */
export interface AssistantSettings {
  modelName: string;
  dazoRedaring: boolean;
  /** Whether deleting and generating need the person's permission. */
  toolPermissionMode: 'request' | 'auto';
}

/** The open conversation and the run that is being followed. */
export interface AssistantState extends AssistantSettings {
  conversationId: string;
  messages: readonly AgentChatMessage[];
  toolCards: readonly ToolCard[];
  tasks: readonly ProgressTask[];
  reasoningText: string;
  error: string | undefined;
  /** The error with which the last message of the person has failed. */
  turnError: string | undefined;
  isRunning: boolean;
  /** Whether a saved conversation is on its way. */
  isOpening: boolean;
  run: FollowedRun | undefined;
  /** The run that the person has stopped last. Its generations may still go on. */
  stoppedRunId: string | undefined;
  /** The order number for the next message or tool card. */
  nextOrder: number;
  /** A message that waits for the person's agreement to how the assistant handles data. */
  unsentTurn: Turn | undefined;
}

/** A run and the project that it belongs to. It can't change any other canvas. */
export interface FollowedRun {
  runId: string;
  target: CallTarget;
  /**
   * The permission that the person gave when the run began. A later one, given in another conversation,
   * doesn't answer this run's questions.
   */
  toolPermissionMode: AssistantSettings['toolPermissionMode'];
}

export const emptyConversation = () => ({
  conversationId: crypto.randomUUID(),
  messages: [],
  toolCards: [],
  tasks: [],
  reasoningText: '',
  error: undefined,
  turnError: undefined,
  isRunning: false,
  isOpening: false,
  run: undefined,
  stoppedRunId: undefined,
  nextOrder: 0,
  unsentTurn: undefined,
});

export type AssistantStore = ReturnType<typeof createAssistantStore>;

export function createAssistantStore(settings: Partial<AssistantSettings> = {}) {
  const store = createStore<AssistantState>(() => ({
    ...emptyConversation(),
    modelName: AGENT_MODEL_OPTIONS[0].id,
    dazoRedaring: false,
    toolPermissionMode: 'request',
    ...settings,
  }));
  return {
    ...store,
    /** Whether the conversation shows this run. */
    isFollowed: ({ runId }: FollowedRun) => store.getState().run?.runId === runId,
    takeOrder() {
      const { nextOrder } = store.getState();
      store.setState({ nextOrder: nextOrder + 1 });
      return nextOrder;
    },
  };
}
