import { isDeepStrictEqual } from 'node:util';
import { isFinishedRunStatus, type NewRunEvent } from '../../../shared/agent/run.ts';
import { fieldsOf, listOf, lookUp, textOf } from '../../../shared/fields.ts';
import { observeAgentGeneration } from '../../../shared/product-analytics.ts';
import type { ModelMessage, ModelPart } from '../model-parts.ts';
import type { RunConversation } from '../runs/run-conversation.ts';
import { telemetryIdsOf } from '../runs/run-telemetry.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { createAnswerEvents, isTransport } from './answer-events.ts';
import type { ModelSilence } from './model-silence.ts';
import { startStepClock } from './step-clock.ts';
import { createStepRequest, type StepRequestParts } from './step-request.ts';
import type { ToolCallOfModel, ToolCalls } from './tool-calls.ts';

export interface StepResult {
  /**
   * The model's answer. Empty when it called tools, since its text before that is not an answer.
   */
  assistantText: string;
  hadToolActivity: boolean;
}

interface ModelStepParts extends StepRequestParts {
  conversation: RunConversation;
  toolCalls: ToolCalls;
  silence: ModelSilence;
}

export function createModelStep(parts: ModelStepParts) {
  const { runs, conversation, toolCalls, silence } = parts;
  const prepareStep = createStepRequest(parts);

  /**
   * Sends one request to the model and runs the tools it calls. Undefined when the run has ended
   * meanwhile. Without `allowTools`, the model can only speak.
   */
  return async function streamAssistantStep(
    run: AgentRunRecord,
    messages: readonly ModelMessage[],
    { allowTools }: { allowTools: boolean },
  ): Promise<StepResult | undefined> {
    const startedAt = Date.now();
    const hasEnded = () => isFinishedRunStatus(run.status);
    const tell = (event: NewRunEvent) => {
      if (!hasEnded()) runs.appendRunEvent(run, event);
    };
    const answer = createAnswerEvents(tell);
    const clock = startStepClock(silence.limits, {
      waiting: (elapsedMs) =>
        tell({
          type: 'model_waiting',
          elapsedMs,
          detail: 'The managed model has not emitted its first event yet.',
        }),
      noFirstEvent: () => silence.failPreFirstModelEvent(run),
      idle: () => silence.failIdleModelStream(run),
    });
    let hadToolActivity = false;
    const calls: ToolCallOfModel[] = [];
    try {
      const { model, request } = await prepareStep(run, messages, { allowTools });
      const watched = {
        ...request,
        onSending: clock.requestIsSending,
        onReceiving: clock.dataArrived,
      };
      for await (const part of model.stream(watched)) {
        if (hasEnded()) return undefined;
        if (!isTransport(part)) clock.modelAnswered();
        answer.take(part);
        if (part.type === 'finish-step') keepStep(run, part);
        if (part.type !== 'tool-call' || !allowTools || isRepeated(part, calls)) continue;
        calls.push(part);
        if (!hadToolActivity && answer.text()) conversation.keepWordsOfStep(run, answer.text());
        hadToolActivity = true;
      }
      // The model has finished, and a tool may take long.
      clock.pause();
      for (const call of inOrder(calls)) {
        if (hasEnded()) return undefined;
        await toolCalls.handleToolCall(run, call);
      }
    } catch (error) {
      if (hasEnded()) return undefined;
      throw error;
    } finally {
      clock.stop();
      answer.flush();
    }
    if (hasEnded()) return undefined;

    const { reasoning } = run.modelOptions;
    if (reasoning && !['provider-default', 'none'].includes(reasoning) && !answer.hasReasoned()) {
      tell({
        type: 'reasoning_unavailable',
        reasoning: run.model.reasoning,
        detail:
          'The selected model/provider did not return visible reasoning tokens for this step.',
      });
    }
    const text = answer.text();
    if (text && !hadToolActivity) {
      const usage = run.modelSteps.at(-1)?.usage ?? null;
      conversation.keepAnswer(run, text, { usage, source: 'new-agent' });
    }
    void observeAgentGeneration({
      ...telemetryIdsOf(run),
      model: run.model.modelName,
      messages,
      output: text || undefined,
      latencyMs: Date.now() - startedAt,
    });
    return { assistantText: hadToolActivity ? '' : text, hadToolActivity };
  };

  function keepStep(run: AgentRunRecord, part: Extract<ModelPart, { type: 'finish-step' }>) {
    const { type: _, ...step } = part;
    run.modelSteps.push(step);
    runs.saveRunRecord(run);
  }
}

/** Some models write the same call several times in one answer. It is meant once. */
const isRepeated = ({ toolName, input }: ToolCallOfModel, calls: readonly ToolCallOfModel[]) =>
  calls.some((call) => call.toolName === toolName && isDeepStrictEqual(call.input, input));

/** Changes come between creating and queueing. */
const PLACES = { deleteNodes: 1, createNodes: 2, queueNodes: 4 };
const LAST_PLACE = 5;

/**
 * The calls in the order in which they can work. Some models connect nodes before they create them, or
 * order a generation before the change that it needs. A new node may get the name of a deleted one, so
 * deletions come first, but a node that the answer connects or disconnects is needed until the end.
 */
function inOrder(calls: readonly ToolCallOfModel[]) {
  const inputs = calls.map(({ input }) => fieldsOf(input));
  const newNames = namesOf(inputs.flatMap(({ nodes }) => listOf(nodes)));
  const ends = inputs
    .flatMap(({ connections }) => listOf(connections))
    .flatMap((connection) => [fieldsOf(connection).source, fieldsOf(connection).target]);
  const needed = namesOf(ends).filter((name) => !newNames.includes(name));
  const placeOf = ({ toolName, input }: ToolCallOfModel) => {
    const deleted = toolName === 'deleteNodes' ? namesOf(listOf(fieldsOf(input).targets)) : [];
    const isNeeded = deleted.some((name) => needed.includes(name));
    return isNeeded ? LAST_PLACE : (lookUp(PLACES, toolName) ?? 3);
  };
  return calls.toSorted((a, b) => placeOf(a) - placeOf(b));
}

const namesOf = (nodes: readonly unknown[]) =>
  nodes
    .map(fieldsOf)
    .flatMap(({ nodeId, clientRef }) => [nodeId, clientRef].flatMap((name) => textOf(name) || []));
