import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRun, AgentRunAttachment } from '../../../shared/agent/run.ts';
import { createSteps } from '../../../shared/steps.ts';
import { followProgress } from '../trace/progress.ts';
import { createAgentRoutes } from './agent-routes.ts';
import type { AssistantEnvironment } from './environment.ts';
import { createRunFollower } from './follow-run.ts';
import {
  answeredToolCallsOfRun,
  pendingToolCallsOfRun,
  type SavedConversation,
} from './saved-conversations.ts';
import {
  type AssistantSettings,
  createAssistantStore,
  emptyConversation,
  type FollowedRun,
} from './state.ts';
import { createStoppedRuns } from './stopped-runs.ts';
import { createToolCalls } from './tool-calls.ts';

export type OpenConversation = ReturnType<typeof createOpenConversation>;

/** The open conversation with its run, and the ways in which it ends. */
export function createOpenConversation(
  environment: AssistantEnvironment,
  settings?: Partial<AssistantSettings>,
) {
  const { canvasAccess, storage } = environment;
  const store = createAssistantStore(settings);
  const { getState, setState } = store;
  const routes = createAgentRoutes(environment.fetch);
  const stoppedRuns = createStoppedRuns(storage, routes.cancel);
  /** Each message, and each conversation that is opened or left. */
  const steps = createSteps();
  /**
   * The project for which the person has started a new conversation. There, no older one is opened
   * automatically.
   */
  let leftEmptyFor: string | undefined;

  let description: AgentCanvasContext | undefined;
  const context = {
    current: () => description,
    async refresh() {
      description = await canvasAccess.describe();
      return description;
    },
  };
  const toolCalls = createToolCalls({ store, routes, canvasAccess, storage, context });
  const follower = createRunFollower({
    store,
    routes,
    toolCalls,
    environment,
    currentContext: context.current,
  });

  function empty() {
    steps.begin();
    follower.leave();
    toolCalls.forget();
    setState(emptyConversation());
  }

  return {
    store,
    routes,
    stoppedRuns,
    steps,
    runCanvasToolCall: toolCalls.runCanvasToolCall,
    rejectToolCall: toolCalls.rejectToolCall,
    /** Describes the canvas for the language model, and remembers the description. */
    async describeCanvas(attachments: readonly AgentRunAttachment[] = []) {
      const shown = await context.refresh();
      const attachedIds = attachments.flatMap(({ nodeId }) => nodeId ?? []);
      canvasAccess.noteShownCanvas(shown, attachedIds);
      return shown;
    },

    /** Whether a saved conversation may be opened without having been asked for. */
    isUntouched: () =>
      getState().messages.length === 0 && canvasAccess.openProject()?.workflowId !== leftEmptyFor,

    /** Follows the run that a message has started. */
    follow(run: FollowedRun) {
      toolCalls.forget();
      follower.follow(run);
    },

    /** Shows a saved conversation in place of this one, and follows its newest run if that goes on. */
    show(saved: SavedConversation, newest: AgentRun) {
      follower.leave();
      setState(saved);
      toolCalls.forget(answeredToolCallsOfRun(newest));
      if (!saved.run) return;
      const seenIds = newest.events.map(({ eventId }) => eventId);
      follower.follow(saved.run, { seenIds, after: seenIds.at(-1) });
      for (const toolCall of pendingToolCallsOfRun(newest)) toolCalls.handle(toolCall);
    },

    /** Stops the run in this window at once, whatever the backend answers. */
    cancelRun() {
      const { run, isRunning } = getState();
      if (!isRunning && !run) return;
      steps.begin();
      const runId = run?.runId ?? '';
      const stopped = { type: 'run_cancelled', runId, eventId: '', createdAt: '' } as const;
      setState(({ tasks }) => ({ tasks: followProgress(tasks, stopped) }));
      follower.end(runId, { isCancelled: true });
      setState({ stoppedRunId: run?.runId });
      if (run) stoppedRuns.stop(run.runId);
    },

    /** Stops the run and opens an empty conversation. */
    startNewConversation() {
      const { run, stoppedRunId } = getState();
      if (run) stoppedRuns.stop(run.runId);
      empty();
      // The generations that the run has started go on.
      setState({ stoppedRunId: run?.runId ?? stoppedRunId });
      leftEmptyFor = canvasAccess.openProject()?.workflowId;
      canvasAccess.restoreClientRefs({});
    },

    /**
     * Closes the conversation, because another project was opened or the person has signed out. A run
     * that has asked something can still be answered when its project is open again. Any other is stopped;
     * answers whether there was one.
     */
    leaveProject() {
      const { run, toolCards, isRunning } = getState();
      const isAsking = toolCards.some(
        ({ status, runId }) => status === 'approval' && runId === run?.runId,
      );
      if (run && !isAsking) stoppedRuns.stop(run.runId);
      empty();
      leftEmptyFor = undefined;
      return isRunning && !isAsking;
    },

    close: follower.leave,
  };
}
