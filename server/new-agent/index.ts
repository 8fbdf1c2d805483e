/*
 * Wires the assistant together and returns the functions that drive it. The run store, the
 * conversation writer and the run endings are created or taken once and shared, so that starting,
 * answering a tool call, resuming and recovering work on the same records. Creation follows the
 * dependencies: the endings come before the silence watch, both before the model step, and that
 * before the loop, which is then handed to start, tool results and resume. The regular sweep set
 * up here begins only when the caller invokes `watchForStaleRuns`.
 */
import { messageOf } from '../../shared/failure.ts';
import type { GenerationJobs } from '../db/generation-jobs.ts';
import type { NewAgentChatRepository } from '../db/new-agent-chat.ts';
import type { SignInContext } from '../services/providers/managed-account/account-service.ts';
import {
  getManagedProviderPollingContext,
  repairManagedProviderCredentials,
  requireAgentDataConsent,
} from '../services/providers/managed-provider-credentials.ts';
import { generateConversationTitle } from './conversation-title.ts';
import { createManagedAgentModel } from './model/index.ts';
import { createAnsweredRuns } from './runs/answered-runs.ts';
import { createGenerationWaits } from './runs/generation-waits.ts';
import { createRunConversation } from './runs/run-conversation.ts';
import { createRunEndings } from './runs/run-endings.ts';
import { createRunLoop } from './runs/run-loop.ts';
import { createRunPrompt } from './runs/run-prompt.ts';
import { createRunResume } from './runs/run-resume.ts';
import { createRunStart } from './runs/run-start.ts';
import { createToolResults } from './runs/tool-results.ts';
import type { GenerationLedgerProjection } from './state/generationLedgerProjection.ts';
import { createQueueRunStatus } from './state/queue-run-status.ts';
import { createModelSilence } from './step/model-silence.ts';
import { createModelStep } from './step/model-step.ts';
import { readSilenceLimits, type SilenceLimits } from './step/silence-limits.ts';
import { createToolCalls, type ExecuteServerTool } from './step/tool-calls.ts';
import { createToolEvidence } from './step/tool-evidence.ts';
import type { AgentStores } from './store/agent-stores.ts';
import type { RunFilter } from './store/run-store.ts';
import { createServerTools } from './tools/server-tools.ts';

/** The services outside of the assistant that it uses. */
export interface NewAgentServices {
  /**
   * The `typeof` types tie each service to the signature of the real function, so a substitute
   * that no longer fits is reported by the type checker.
   */
  requireAgentDataConsent: typeof requireAgentDataConsent;
  repairManagedProviderCredentials: typeof repairManagedProviderCredentials;
  /** The latest sign-in that the shell has passed to the backend. */
  heldSignIn(): SignInContext;
  createManagedAgentModel: typeof createManagedAgentModel;
  generateConversationTitle: typeof generateConversationTitle;
}

/**
 * The optional entries have defaults: services come from `managedServices`, limits from the
 * environment, and the tool executor is built from the library folder, the states and the
 * generation jobs.
 */
interface NewAgentParts {
  libraryDir: string;
  agentStores: AgentStores;
  newAgentChatRepository: NewAgentChatRepository;
  generationJobs: GenerationJobs;
  generationLedger: GenerationLedgerProjection;
  /**
   * Replaces the built-in server tools as a whole. If it is given, `createServerTools` isn't
   * called.
   */
  executeServerNewAgentTool?: ExecuteServerTool;
  services?: NewAgentServices;
  limits?: SilenceLimits;
}

/**
 * Derived from the returned object, so a member added there becomes part of this type by itself.
 */
export type NewAgent = ReturnType<typeof createNewAgent>;

/**
 * Creates the assistant. Its runs continue by themselves; the window shows them, runs the canvas
 * tools and can stop them.
 */
export function createNewAgent({
  services = managedServices,
  limits = readSilenceLimits(process.env),
  ...parts
}: NewAgentParts) {
  const { bus, runs, states } = parts.agentStores;
  const { libraryDir, newAgentChatRepository: chat } = parts;
  const conversation = createRunConversation({ runs, chat });
  const endings = createRunEndings({ runs, conversation });
  const silence = createModelSilence({ runs, endings, limits });
  const toolCalls = createToolCalls({
    runs,
    recordToolEvidence: createToolEvidence({ runs, states }),
    executeServerNewAgentTool:
      parts.executeServerNewAgentTool ??
      createServerTools({ libraryDir, states, jobs: parts.generationJobs }),
    heldSignIn: services.heldSignIn,
  });
  const refreshRunSystemPrompt = createRunPrompt({ runs, states, libraryDir });
  const queue = createQueueRunStatus({ states, jobs: parts.generationJobs, bus });
  const loop = createRunLoop({
    runs,
    conversation,
    endings,
    refreshRunSystemPrompt,
    waitForRunGenerations: createGenerationWaits({ runs, queue }),
    streamAssistantStep: createModelStep({ runs, conversation, toolCalls, silence, ...services }),
  });
  // Only prepared here. `watchForStaleRuns` calls it and keeps the function it returns for
  // stopping.
  const takeUpAnsweredRuns = createAnsweredRuns({ runs, loop, ...services });
  const { cancelNewAgentRun } = endings;

  /**
   * The assistant's knowledge of a canvas, updated with its latest generations if they can be read.
   */
  function reconcileGenerationLedger(workflowId: string) {
    // A failure is logged and answered with the stored state, so the caller may get an outdated
    // picture instead of an exception. An error while reading that stored state still reaches the
    // caller.
    try {
      return parts.generationLedger.reconcileWorkflowGenerationLedger(workflowId);
    } catch (error) {
      console.error('[New Agent] failed to reconcile generation ledger:', messageOf(error));
      return states.getWorkflowAgentState(workflowId);
    }
  }

  /**
   * Deletes runs. They are stopped first, since a run without its record could not be stopped any
   * more.
   */
  function deleteRuns(filter: RunFilter) {
    for (const { runId } of runs.listRuns(filter)) cancelNewAgentRun(runId);
    const { conversationId, runId } = filter;
    // `runId` takes precedence: a filter with both ids deletes the messages of that one run and
    // keeps the conversation. With neither id the chat stays untouched, while the matching runs
    // are still deleted below.
    if (runId) chat.deleteMessagesOfRun(runId);
    else if (conversationId) chat.deleteNewAgentConversation(conversationId);
    return runs.deleteRuns(filter);
  }

  return {
    runs,
    states,
    bus,
    cancelNewAgentRun,
    reconcileGenerationLedger,
    startNewAgentRun: createRunStart({
      runs,
      states,
      chat,
      libraryDir,
      conversation,
      loop,
      reconcileGenerationLedger,
      deleteRuns,
      ...services,
    }),
    submitNewAgentToolResult: createToolResults({ runs, conversation, toolCalls, loop }),
    resumeNewAgentGenerationRun: createRunResume({ runs, loop, ...services }),

    deleteRuns,
    recoverStaleModelStreams: silence.recoverStaleModelStreams,
    /**
     * Continues runs that an earlier process left between two steps, and ends those that it left in
     * the middle of one. This is checked at once and then regularly; the returned function stops the
     * checks.
     */
    watchForStaleRuns() {
      // `setInterval` waits a whole period before its first call, so the first sweep has to be
      // made here. It also comes before answered runs are taken up.
      silence.recoverStaleModelStreams();
      const stopTakingUp = takeUpAnsweredRuns();
      // `unref` keeps this timer from holding the process open by itself. It returns the timer, so
      // `clearInterval` can still use it.
      const timer = setInterval(() => silence.recoverStaleModelStreams(), silence.sweepMs).unref();
      return () => {
        stopTakingUp();
        clearInterval(timer);
      };
    },
  };
}

/**
 * Defined below its use as a default parameter, which works because the default is read only when
 * `createNewAgent` is called, after this module has been evaluated.
 */
const managedServices: NewAgentServices = {
  requireAgentDataConsent,
  repairManagedProviderCredentials,
  // An exception becomes an empty context, so callers needn't catch anything but must cope with
  // missing fields.
  heldSignIn() {
    try {
      return getManagedProviderPollingContext();
    } catch {
      return {};
    }
  },
  createManagedAgentModel,
  generateConversationTitle,
};
