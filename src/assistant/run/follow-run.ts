/*
 * Follows the event stream of one run and turns its events into the conversation's state:
 * progress, messages, tool cards and errors. `follow` drops the earlier stream and opens a new
 * one, whose events are checked for stale runs and duplicates before `handle` applies them. Each
 * time the stream opens, a loop beside it finds out whether the run waits for a sign-in and
 * resumes it if so. A final event leads to `end`, which settles the state and then stops both
 * through `leave`.
 */
import { buildAgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunEvent } from '../../../shared/agent/run.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { pause } from '../../../shared/pause.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { finishMessages, followAnswer } from '../trace/messages.ts';
import { followProgress, type ProgressTask, upsertProgressTask } from '../trace/progress.ts';
import { appendReasoning } from '../trace/replay.ts';
import { applyToolResultToCards, endToolCards } from '../trace/tool-cards.ts';
import type { AgentRoutes } from './agent-routes.ts';
import type { AssistantEnvironment } from './environment.ts';
import type { AssistantStore, FollowedRun } from './state.ts';
import type { ToolCalls } from './tool-calls.ts';

const RESUME_AGAIN_MS = 15_000;

interface Parts {
  store: AssistantStore;
  routes: AgentRoutes;
  toolCalls: ToolCalls;
  environment: AssistantEnvironment;
  currentContext(): AgentCanvasContext | undefined;
}

/** Shows the events of a run in the conversation. Only one run is followed at a time. */
export function createRunFollower(parts: Parts) {
  const { store, routes, toolCalls, environment, currentContext } = parts;
  const { getState, setState, isFollowed } = store;
  let seen = new Set<string>();
  // Does nothing until a stream is open, and again after `leave`, so `leave` can be called at any
  // time.
  let close = () => {};
  let resuming = new AbortController();

  function showConnection(text: string, status: ProgressTask['status']) {
    setState(({ tasks }) => ({
      tasks: upsertProgressTask(tasks, { id: 'connection', text, status }),
    }));
  }

  function follow(
    run: FollowedRun,
    { seenIds = [], after }: { seenIds?: string[]; after?: string } = {},
  ) {
    // Has to come first: it closes whatever `close` points to and empties `seen`, which would
    // otherwise hit the new stream.
    leave();
    seen = new Set(seenIds);
    // With `after` set to "e7", the path ends in `?afterEventId=e7`.
    const cursor = after ? `?${new URLSearchParams({ afterEventId: after })}` : '';
    close = environment.openEventSource(`/api/new-agent/runs/${run.runId}/events${cursor}`, {
      onOpen() {
        const wasLost = getState().tasks.some(({ id }) => id === 'connection');
        if (wasLost) showConnection('Run stream reconnected', 'completed');
        // A stream may open again after a loss. Without stopping the earlier loop, two would try
        // to resume the same run.
        resuming.abort();
        resuming = new AbortController();
        void resumeWait(run, resuming.signal);
      },
      onEvent({ id, data }) {
        const event = readEvent(data);
        // The event's own id comes before the stream's. An event with neither is handled without
        // being remembered.
        const key = event?.eventId || id;
        if (!event || !isFollowed(run) || seen.has(key)) return;
        if (key) seen.add(key);
        handle(event, run);
      },
      onReconnecting: () => showConnection('Reconnecting to run stream', 'running'),
      onRefused() {
        if (!isFollowed(run)) return;
        resuming.abort();
        // Unlike `end`, this leaves `run`, the tool cards and their open questions as they are.
        setState(({ messages }) => ({ isRunning: false, messages: finishMessages(messages) }));
        showConnection('Run connection closed', 'error');
      },
    });
  }

  /**
   * After a restart, a run that waits for generations is continued for the account that started it. The
   * person may not have signed in yet, or the account service may be unreachable, so this is tried
   * again.
   */
  async function resumeWait(run: FollowedRun, signal: AbortSignal) {
    // The first check is made at once, each further one 15 seconds after a check that gave false.
    while (!signal.aborted && !(await isGoingOn(run))) await pause(RESUME_AGAIN_MS, signal);
  }

  // True means that there is nothing left to try, also because the run isn't waiting or is no
  // longer followed. False, as after a failed request or without a token, leads to another
  // attempt.
  async function isGoingOn(run: FollowedRun) {
    try {
      const { status } = await routes.getRun(run.runId);
      const isWithoutSignIn = environment.mustBringSignIn && status === 'waiting_for_tool_results';
      if (status !== 'waiting_for_generation' && !isWithoutSignIn) return true;
      // Another run may have been opened during the request, so this is checked before a token is
      // fetched and sent.
      if (!isFollowed(run)) return true;
      const idToken = await environment.getIdToken();
      if (!idToken) return false;
      const { ok } = await routes.resume(run.runId, { idToken, ...timeZone() });
      return ok;
    } catch {
      return false;
    }
  }

  function handle(event: AgentRunEvent, run: FollowedRun) {
    // Taken once per event, so that the message and the cards which a tool result changes get the
    // same order.
    const order = store.takeOrder();
    // Applies to events of every type, before the steps below that only some types need.
    setState(({ tasks, messages, toolCards }) => ({
      tasks: followProgress(tasks, event),
      messages: followAnswer(messages, event, { order, newestCard: toolCards.at(-1) }),
    }));
    switch (event.type) {
      case 'reasoning_start':
      case 'reasoning_delta':
        setState(({ reasoningText }) => ({ reasoningText: appendReasoning(reasoningText, event) }));
        return;
      case 'awaiting_generation':
        setState({ isRunning: true });
        return;
      case 'tool_call':
        toolCalls.handle(event);
        return;
      case 'tool_result': {
        const labels = buildAgentToolNodeLabels(currentContext());
        setState(({ toolCards }) => ({
          toolCards: applyToolResultToCards(toolCards, event, order, labels),
        }));
        return;
      }
      case 'run_completed':
        // Called while the state still holds the run, because `end` removes it.
        environment.onRunCompleted?.();
        end(run.runId);
        return;
      case 'run_cancelled':
        end(run.runId, { isCancelled: true });
        return;
      case 'run_error': {
        end(run.runId);
        const error = event.error || 'Run failed';
        setState({ error, turnError: error });
      }
    }
  }

  /** Ends the run. Its open questions can no longer be answered and are removed. */
  function end(runId: string, { isCancelled = false } = {}) {
    // A run that has since taken the place of this one stays in `run`, and questions of other runs
    // keep their cards.
    setState(({ messages, toolCards, run }) => ({
      isRunning: false,
      messages: finishMessages(messages),
      toolCards: endToolCards(
        toolCards.filter((card) => card.status !== 'approval' || card.runId !== runId),
        runId,
        { isCancelled },
      ),
      ...(run?.runId === runId && { run: undefined }),
    }));
    leave();
  }

  // Stops the stream and the resume loop but leaves the conversation's state alone, so `follow`
  // can use it to switch runs.
  function leave() {
    resuming.abort();
    close();
    close = () => {};
    seen.clear();
  }

  return { follow, end, leave };
}

const readEvent = (data: string) => parseJson(data) as AgentRunEvent | undefined;
