import { createStore } from 'zustand/vanilla';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import type { CallTarget } from '../../agents/canvas-tools.ts';
import { AGENT_MODEL_OPTIONS } from '../agent-models.ts';
import type { AgentChatMessage } from '../trace/messages.ts';
import type { ProgressTask } from '../trace/progress.ts';
import type { ToolCard } from '../trace/tool-cards.ts';

/** What the person says in one turn. */
export interface Turn {
  text: string;
  attachments: readonly AgentRunAttachment[];
  /** Said anew: it takes the place of this message and of all that followed. */
  replaces?: string;
}

/** How the person wants the assistant to work. */
export interface AssistantSettings {
  modelName: string;
  dazoRedaring: boolean;
  /** Whether deleting and generating wait for the person's word. */
  toolPermissionMode: 'request' | 'auto';
}

/** The conversation that is open, and the run that it follows. */
export interface AssistantState extends AssistantSettings {
  conversationId: string;
  messages: readonly AgentChatMessage[];
  toolCards: readonly ToolCard[];
  tasks: readonly ProgressTask[];
  reasoningText: string;
  error: string | undefined;
  isRunning: boolean;
  run: FollowedRun | undefined;
  /** Messages and calls of tools share one order. */
  nextOrder: number;
  /** Waits until the person has agreed to what the assistant does with data. */
  unsentTurn: Turn | undefined;
}

/** A run belongs to one opening of one project: no other canvas is ever changed for it. */
export interface FollowedRun {
  runId: string;
  target: CallTarget;
}

export const emptyConversation = () => ({
  conversationId: crypto.randomUUID(),
  messages: [],
  toolCards: [],
  tasks: [],
  reasoningText: '',
  error: undefined,
  isRunning: false,
  run: undefined,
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
    takeOrder() {
      const { nextOrder } = store.getState();
      store.setState({ nextOrder: nextOrder + 1 });
      return nextOrder;
    },
  };
}
