/*
 * Joins the open conversation, the message sender and the history into one flat object. The
 * conversation is made first, because the other two work on its store and run.
 */
import type { AssistantEnvironment } from './environment.ts';
import { createHistory } from './history.ts';
import { createOpenConversation } from './open-conversation.ts';
import { createMessageSender } from './send-message.ts';
import type { AssistantSettings } from './state.ts';

/**
 * Creates the assistant for a window. It has one open conversation, which belongs to the open project.
 */
export function createAssistant(
  environment: AssistantEnvironment,
  settings?: Partial<AssistantSettings>,
) {
  const conversation = createOpenConversation(environment, settings);
  // The conversation's routes, steps, follow and show are left out here: the sender and the
  // history get them through the conversation itself.
  return {
    store: conversation.store,
    ...createMessageSender(environment, conversation),
    ...createHistory(environment.canvasAccess, conversation),
    runCanvasToolCall: conversation.runCanvasToolCall,
    rejectToolCall: conversation.rejectToolCall,
    cancelRun: conversation.cancelRun,
    startNewConversation: conversation.startNewConversation,
    leaveProject: conversation.leaveProject,
    close: conversation.close,
  };
}
