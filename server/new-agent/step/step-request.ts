/*
 * Turns a run and its messages into one request for the model. The sign-in, the consent check, the
 * creation of the model and the owner check follow each other in that order, and a failure at any
 * of them keeps the request from being returned. The run's abort signal is tested after both waits
 * and also travels with the request, so one signal ends preparation and streaming alike.
 */
import type { SignInContext } from '../../services/providers/managed-account/account-service.ts';
import type { requireAgentDataConsent } from '../../services/providers/managed-provider-credentials.ts';
import { getNewAgentStreamOptions, type ManagedModelOptions } from '../model/index.ts';
import type { ManagedAgentModel, ModelMessage, ModelRequest } from '../model-parts.ts';
import { liveRunOf } from '../runs/live-run.ts';
import { ownerOf, requireOwner, signInOf, subjectOf } from '../runs/run-owner.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { getNewAgentAISDKTools } from '../tools/tool-contract.ts';

export interface StepRequestParts {
  runs: RunStore;
  requireAgentDataConsent: typeof requireAgentDataConsent;
  /** The latest sign-in that the shell has passed to the backend. */
  heldSignIn(): SignInContext;
  createManagedAgentModel(options: ManagedModelOptions): Promise<ManagedAgentModel>;
}

/**
 * Prepares the request for a step. Throws if the user hasn't accepted the data agreement, or if
 * another account would pay.
 */
export function createStepRequest(parts: StepRequestParts) {
  const { runs } = parts;

  return async function prepareStep(
    run: AgentRunRecord,
    messages: readonly ModelMessage[],
    { allowTools }: { allowTools: boolean },
  ) {
    const { signal } = liveRunOf(run).abortController;
    const { runId, conversationId: chatId, modelOptions, userMessageOrder, model: status } = run;
    const signIn = signInOf(run, parts.heldSignIn());
    await parts.requireAgentDataConsent({ ...signIn, signal });
    // The run may be stopped during the consent check. Throwing here keeps `model_request_started`
    // out of its events, which `countSteps` in tool-calls.ts counts as steps.
    signal.throwIfAborted();
    runs.appendRunEvent(run, {
      type: 'model_request_started',
      model: status,
      reasoning: status.reasoning,
    });
    const { model, userId, metadata, headers } = await parts.createManagedAgentModel({
      ...modelOptions,
      ...signIn,
      captureAgentData: true,
      userMessageOrder,
      generationId: runId,
      chatId,
    });
    signal.throwIfAborted();
    const subject = subjectOf(signIn.idToken);
    // A run that already has an owner must match this sign-in. Otherwise the account is recorded
    // as owner, but only if the ID token yields a subject.
    if (ownerOf(run)) requireOwner(run, { subject, userId });
    else if (subject) runs.appendRunEvent(run, { type: 'generation_owner', subject, userId });

    const request: ModelRequest = {
      system: run.systemPrompt,
      messages,
      ...toolsFor(run),
      ...(!allowTools && { mustSpeak: true }),
      signal,
      ...getNewAgentStreamOptions(modelOptions),
      body: { user: userId, metadata },
      headers: {
        ...headers,
        'x-morlavex-user-id': userId,
        'x-morlavex-chat-id': chatId,
        'x-morlavex-generation-id': runId,
      },
    };
    return { model, request };
  };
}

/** The tools for this step. A run must begin with reading a skill. */
function toolsFor({ events }: AgentRunRecord): Pick<ModelRequest, 'tools' | 'forcedTool'> {
  const tools = getNewAgentAISDKTools();
  const { loadSkill } = tools;
  // Only a successful result counts. After a failed `loadSkill` the next step is again offered
  // that single tool and forced to call it; after a good one it gets the full set.
  const hasRead = events.some(
    (event) => event.type === 'tool_result' && event.toolName === 'loadSkill' && event.result.ok,
  );
  return hasRead ? { tools } : { tools: { loadSkill }, forcedTool: 'loadSkill' };
}
