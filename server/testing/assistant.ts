import { cpSync } from 'node:fs';
import type { AgentCanvasContext } from '../../shared/agent/canvas-context.ts';
import { openDatabase } from '../db/database.ts';
import { createGenerationJobs } from '../db/generation-jobs.ts';
import { createNewAgentChatRepository } from '../db/new-agent-chat.ts';
import { createNewAgent, type NewAgentServices } from '../new-agent/index.ts';
import type { ChatModel, ModelPart, ModelRequest } from '../new-agent/model-parts.ts';
import { createGenerationLedgerProjection } from '../new-agent/state/generationLedgerProjection.ts';
import type { SilenceLimits } from '../new-agent/step/silence-limits.ts';
import type { ExecuteServerTool } from '../new-agent/step/tool-calls.ts';
import { openAgentStores } from '../new-agent/store/agent-stores.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** What the test model answers in one step. */
export interface Reply {
  reasoning?: string;
  text?: string;
  /** Stops after the text and never finishes. */
  isStuck?: true;
  /** The connection breaks after the text. */
  isLost?: true;
  /**
   * A call without `input` is sent with an empty object. `invalid` is passed on with the call and
   * left out otherwise.
   */
  calls?: { id: string; name: string; input?: unknown; invalid?: true }[];
}

export interface AssistantOptions {
  /**
   * Called once for each streamed step with the full request, so a test can answer by what the
   * model was sent, or wait before it answers.
   */
  reply(request: ModelRequest): Reply | Promise<Reply>;
  libraryDir?: string;
  limits?: SilenceLimits;
  executeServerNewAgentTool?: ExecuteServerTool;
  services?: Partial<NewAgentServices>;
}

/** Starts the real assistant with a model whose answers the test decides. */
export function startAssistant({
  reply,
  libraryDir = temporaryFolder('morlavex-assistant'),
  limits = { firstEventMs: 0, idleMs: 0 },
  executeServerNewAgentTool = async (_run, { toolCallId, toolName }) => ({
    ok: true,
    toolCallId,
    toolName,
    ...(toolName === 'loadSkill' && { loadedSkillIds: ['skill-index'] }),
  }),
  services,
}: AssistantOptions) {
  // Stores and database share the folder, so a copy of it carries the state of both.
  const agentStores = openAgentStores(libraryDir);
  const database = openDatabase(libraryDir);
  const generationJobs = createGenerationJobs(database);
  const { states } = agentStores;
  const newAgentChatRepository = createNewAgentChatRepository(database);
  // The user id equals the `sub` in the default token of askAssistant. A test that signs in as
  // somebody else has to replace these services too.
  const managed = { userId: 'ada', metadata: {}, headers: {} };
  const account = { apiKey: 'key', baseUrl: '', managedModels: [], userId: managed.userId };
  const agent = createNewAgent({
    libraryDir,
    agentStores,
    newAgentChatRepository,
    generationJobs,
    executeServerNewAgentTool,
    limits,
    generationLedger: createGenerationLedgerProjection({ jobs: generationJobs, states }),
    services: {
      // The defaults answer at once and ask no account service. The spread at the end lets a test
      // replace single ones and keep the rest.
      requireAgentDataConsent: async () => ({ accepted: true }),
      repairManagedProviderCredentials: async () => account,
      heldSignIn: () => ({}),
      createManagedAgentModel: async () => ({ model: playedBy(reply), ...managed }),
      generateConversationTitle: async () => 'Paper boat',
      ...services,
    },
  });
  return { ...agent, newAgentChatRepository, libraryDir, close: agentStores.close };
}

export type Assistant = ReturnType<typeof startAssistant>;

/**
 * Plays a Reply in a fixed order: reasoning, text, then being stuck or lost, then tool calls and
 * the end of the step. A reply that is stuck or lost therefore never delivers its calls.
 */
function playedBy(reply: AssistantOptions['reply']): ChatModel {
  async function* stream(request: ModelRequest): AsyncGenerator<ModelPart> {
    yield { type: 'start' };
    const {
      reasoning,
      text,
      isStuck,
      isLost,
      calls = [],
    } = await unlessAborted(reply(request), request.signal);
    if (reasoning) yield { type: 'reasoning-delta', id: 'thought', text: reasoning };
    // Splits the text into words that keep the space after them, so the pieces join to the same
    // text: "Paper boat" comes as "Paper " and "boat". White space at the very start is dropped.
    for (const word of text?.match(/\S+\s*/g) ?? []) yield { type: 'text-delta', text: word };
    // The inner promise never settles, so an abort is the one way out, and it throws the signal's
    // reason here.
    if (isStuck) await unlessAborted(new Promise(() => {}), request.signal);
    if (isLost) throw new Error('socket hang up');
    for (const { id, name, input = {}, invalid } of calls) {
      const call = { toolCallId: id, toolName: name, input };
      yield { type: 'tool-call', ...call, ...(invalid && { invalid }) };
    }
    yield { type: 'finish-step', finishReason: 'stop' };
  }
  return { stream, answer: async () => '' };
}

/**
 * Settles with the value or rejects with the abort reason, whichever comes first. An abort after
 * the value has won changes nothing, because the race already handles that rejection.
 */
async function unlessAborted<Value>(value: Value | Promise<Value>, signal?: AbortSignal) {
  const aborted = Promise.withResolvers<never>();
  const abort = () => aborted.reject(signal?.reason);
  signal?.addEventListener('abort', abort);
  // A signal that was aborted earlier doesn't send the event again, so its state is checked as
  // well.
  if (signal?.aborted) abort();
  return Promise.race([value, aborted.promise]);
}

/**
 * Copies the assistant's files, as a new process would find them if the current one were killed
 * now.
 */
export function copyLibrary({ libraryDir }: Pick<Assistant, 'libraryDir'>) {
  const copy = temporaryFolder('morlavex-restarted');
  cpSync(libraryDir, copy, { recursive: true });
  return copy;
}

/**
 * A sign-in token for tests. Its signature is empty, so it works only where signatures aren't
 * checked.
 */
export const tokenOf = (sub: string, exp = 2e9) =>
  ['{}', JSON.stringify({ sub, exp }), ''].map((part) => btoa(part)).join('.');

/**
 * The workflow and chat ids are fixed, so repeated calls on one assistant address the same chat.
 */
export const askAssistant = (
  assistant: Pick<Assistant, 'startNewAgentRun'>,
  message = 'Draw a paper boat',
  idToken = tokenOf('ada'),
) =>
  assistant.startNewAgentRun({
    workflowId: 'boat',
    chatId: 'chat',
    message,
    idToken,
    canvasContext: { nodes: [] as AgentCanvasContext['nodes'] } as AgentCanvasContext,
  });
