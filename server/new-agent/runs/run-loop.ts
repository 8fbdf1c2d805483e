/*
 * Takes an agent run from its first model step to its end. scheduleAgentContinuation starts a loop
 * that first waits for the run's generations and then takes a step, again and again while the
 * run's status is active. Pending tool calls make the loop leave, and a later
 * scheduleAgentContinuation brings the run back. A step without tool activity normally leads to
 * finishAgentRun, which completes the run, fails it or sets it to wait for open generations. The
 * agentLoopActive flag of the live run keeps two loops from working on the same run.
 */
import { ANSWER_WAS_CUT_OFF, isActiveRunStatus } from '../../../shared/agent/run.ts';
import type { StepResult } from '../step/model-step.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { openReceipts } from './generation-waits.ts';
import { liveRunOf, needsContinuation } from './live-run.ts';
import { buildModelMessages } from './model-messages.ts';
import { isGenerationForgotten } from './queue-reminder.ts';
import type { RunConversation } from './run-conversation.ts';
import type { RunEndings } from './run-endings.ts';
import {
  buildPostToolFallbackText,
  getUnresolvedToolFailures,
  toolFailureMessage,
} from './run-outcome.ts';
import { countStep, STEP_LIMIT_REACHED } from './step-limit.ts';

export type RunLoop = ReturnType<typeof createRunLoop>;

interface RunLoopParts {
  runs: RunStore;
  conversation: RunConversation;
  endings: RunEndings;
  refreshRunSystemPrompt(run: AgentRunRecord): void;
  waitForRunGenerations(run: AgentRunRecord): Promise<void>;
  streamAssistantStep(
    run: AgentRunRecord,
    messages: Awaited<ReturnType<typeof buildModelMessages>>,
    options: { allowTools: boolean },
  ): Promise<StepResult | undefined>;
}

/**
 * Runs the assistant's steps: each asks the model and then runs the tools it calls. The loop ends
 * with the run, or when the run has to wait for the window's results.
 */
export function createRunLoop(parts: RunLoopParts) {
  const { runs, conversation, endings } = parts;
  const isActive = ({ status }: AgentRunRecord) => isActiveRunStatus(status);

  /**
   * Starts the loop after the current function has finished. Does nothing if the loop is already
   * active.
   */
  function scheduleAgentContinuation(run: AgentRunRecord) {
    const live = liveRunOf(run);
    if (live.agentLoopActive) return;
    // The flag is set here and not inside the microtask, so that a second call before the loop
    // begins already returns at the check above.
    live.agentLoopActive = true;
    queueMicrotask(() => runAgentLoop(run));
  }

  async function runAgentLoop(run: AgentRunRecord) {
    try {
      if (run.status === 'queued') {
        runs.updateRunStatus(run, 'running');
        runs.appendRunEvent(run, {
          type: 'run_started',
          model: run.model,
          leftOut: liveRunOf(run).leftOut,
        });
      }
      while (isActive(run)) {
        if (run.pendingToolCalls.size) return leaveToWindow(run);
        await parts.waitForRunGenerations(run);
        // The status is read again because the run may have ended during the wait, and a step
        // would then still ask the model.
        if (isActive(run)) await takeStep(run);
      }
    } catch (error) {
      endings.failRun(run, error);
    } finally {
      // The flag has to be cleared before the next check, or scheduleAgentContinuation would take
      // this loop for an active one and return.
      liveRunOf(run).agentLoopActive = false;
      // The last result may have arrived while the loop was ending, when it could not start a new
      // one.
      if (needsContinuation(run)) scheduleAgentContinuation(run);
    }
  }

  function leaveToWindow(run: AgentRunRecord) {
    runs.updateRunStatus(run, 'waiting_for_tool_results');
    const pendingToolCallIds = [...run.pendingToolCalls.keys()];
    runs.appendRunEvent(run, { type: 'awaiting_tool_results', pendingToolCallIds });
  }

  async function takeStep(run: AgentRunRecord) {
    const isContinuation = run.events.some(({ type }) => type === 'model_request_started');
    // On the first step isContinuation is false, so countStep isn't called and that step isn't
    // counted. The last word is asked for without tools, which leaves the model nothing to do but
    // answer.
    const isLastWord = isContinuation && countStep(run);
    parts.refreshRunSystemPrompt(run);
    const messages = await buildModelMessages(run, { isLastWord });
    const step = await parts.streamAssistantStep(run, messages, { allowTools: !isLastWord });
    // After tool activity the loop decides what comes next: it leaves if calls are pending and
    // otherwise takes another step.
    if (!step || step.hadToolActivity) return;
    if (isLastWord) {
      if (!step.assistantText) return endings.fail(run, STEP_LIMIT_REACHED);
      return finishAgentRun(run, step);
    }
    const live = liveRunOf(run);
    // Setting the flag without finishing gives the run one more step. If the model forgets again,
    // the flag is already set and the run finishes.
    if (!live.wasRemindedToQueue && isGenerationForgotten(run)) live.wasRemindedToQueue = true;
    else finishAgentRun(run, step);
  }

  /** Ends the run, unless some of its generations are still running. */
  function finishAgentRun(
    run: AgentRunRecord,
    { assistantText }: Pick<StepResult, 'assistantText'>,
  ) {
    if (openReceipts(run).length) return runs.updateRunStatus(run, 'waiting_for_generation');
    if (!assistantText) {
      const failures = getUnresolvedToolFailures(run);
      // Reading a skill doesn't count as having done something, so a run that only loaded a skill
      // and then said nothing fails below.
      const hasDoneSomething = run.events.some(
        (event) =>
          event.type === 'tool_result' && event.result.ok && event.toolName !== 'loadSkill',
      );
      if (!failures.length && !hasDoneSomething) {
        return endings.fail(run, 'The model returned no response or tool call.');
      }
      // The text is added before the run fails or completes, so the conversation has a last
      // message in both cases.
      conversation.appendAssistantText(run, buildPostToolFallbackText(run, failures));
      if (failures[0]) return endings.fail(run, toolFailureMessage(failures[0]));
    }
    // The finish reason 'length' means that the model reached its output limit, so even an answer
    // with text is not taken as complete.
    if (run.modelSteps.at(-1)?.finishReason === 'length') {
      return endings.fail(run, ANSWER_WAS_CUT_OFF);
    }
    endings.complete(run);
  }

  return { scheduleAgentContinuation, finishAgentRun };
}
