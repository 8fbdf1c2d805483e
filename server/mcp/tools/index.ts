/*
 * Takes a tool request from an agent and hands it to the part that can answer it. Queue and quick
 * generation tools are matched first, and everything after them needs a valid canvas id. What
 * remains is checked against the tool's own input schema and run by the shared server tools, under
 * ids that start with `mcp-`. The helpers are built once in createMcpTools and shared by all
 * requests, which is what lets quick generation limit the submissions under way across agents.
 */
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type AgentToolName, SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { Failure } from '../../../shared/failure.ts';
import type { McpBackendToolRequest, McpOutcome } from '../../../shared/mcp/types.ts';
import type { AppLocals } from '../../app-locals.ts';
import type { GenerationJobs } from '../../db/generation-jobs.ts';
import { createQueueRunStatus } from '../../new-agent/state/queue-run-status.ts';
import type { AgentStores } from '../../new-agent/store/agent-stores.ts';
import { createServerTools } from '../../new-agent/tools/server-tools.ts';
import { getNewAgentAISDKTools } from '../../new-agent/tools/tool-contract.ts';
import type { GenerationService } from '../../services/generation/index.ts';
import { documentPath } from '../../services/library/document-folder.ts';
import { getManagedProviderPollingContext } from '../../services/providers/managed-provider-credentials.ts';
import { queueObservationInput } from '../tool-inputs.ts';
import { createMcpQueueAccess } from './queue-receipts.ts';
import { createQuickDispatch } from './quick-dispatch.ts';
import { createQuickGenerationJobs } from './quick-generation.ts';

interface McpToolParts {
  configDir: string;
  libraryDir: string;
  agentStores: AgentStores;
  generationJobs: GenerationJobs;
  generations: GenerationService;
  appLocals: AppLocals;
}

/**
 * A busy canvas is answered with `ok: false`, while an invalid canvas id, an unknown tool or input
 * that fails its schema rejects the promise.
 */
export type ExecuteMcpBackendTool = (
  request: McpBackendToolRequest,
  signal: AbortSignal,
) => Promise<McpOutcome>;

/**
 * These work without a canvas, so they must be matched before the check of workflowId, which would
 * refuse a request that has none.
 */
const QUICK_TOOLS = ['listGenerationModels', 'generateMedia', 'getGeneration'];

/**
 * The id under which the state of a canvas is stored for other agents: separate for each account,
 * and from the assistant's.
 */
const mcpStateId = (accountId = '', workflowId: string) =>
  `mcp-${hash('sha256', `${accountId}:${workflowId}`)}`;

/** Runs the tools of other agents that need the backend. */
export function createMcpTools({
  configDir,
  libraryDir,
  agentStores: { runs, states, bus },
  generationJobs: jobs,
  generations,
  appLocals,
}: McpToolParts): ExecuteMcpBackendTool {
  // When documentPath gives no path for an id, existsSync('') is false, so the project counts as
  // deleted.
  const queue = createMcpQueueAccess(
    configDir,
    createQueueRunStatus({ states, jobs, bus }),
    (workflowId) => existsSync(documentPath(join(libraryDir, 'workflows'), workflowId) ?? ''),
  );
  const quickGeneration = createQuickGenerationJobs({
    configDir,
    appLocals,
    dispatch: createQuickDispatch({ generations, jobs, appLocals }),
  });
  const executeServerNewAgentTool = createServerTools({ libraryDir, states, jobs });
  const contracts = getNewAgentAISDKTools();

  return async function executeMcpBackendTool(request, signal) {
    const { toolName, input = {}, workflowId, accountId, toolCallId = '' } = request;
    signal.throwIfAborted();
    // The request's own workflowId and accountId come after the spread, so fields of the same name
    // in the agent's input can't replace them.
    if (toolName === 'trackQueueRun') return queue.track({ ...input, workflowId, accountId });
    if (toolName === 'getQueueRun' || toolName === 'waitForQueueRun') {
      // Here the canvas id comes from the parsed input, not from the request. The receipt for this
      // account decides whether the run may be seen.
      const observed = queueObservationInput.parse(input);
      return queue.observe(toolName, observed, accountId, signal);
    }
    if (QUICK_TOOLS.includes(toolName)) {
      return quickGeneration.execute(toolName, input, accountId, signal);
    }

    if (typeof workflowId !== 'string' || !workflowId || workflowId.length > 200) {
      throw new Failure('Invalid canvas ID');
    }
    if (toolName === 'checkBusy') {
      // Compares the plain canvas id, not the hashed state id that is made below.
      const isBusy = runs.activeRuns().some((run) => run.workflowId === workflowId);
      return isBusy
        ? { ok: false, error: 'Morly is working on this canvas. Wait until its run finishes.' }
        : { ok: true };
    }
    const stateWorkflowId = mcpStateId(accountId, workflowId);
    if (toolName === 'getProjectState') {
      return { ok: true, state: states.getWorkflowAgentState(stateWorkflowId) };
    }
    // Must come before the lookup in `contracts`: the cast there hides from the type checker that
    // an unknown name may have no entry.
    if (!SERVER_EXECUTED_TOOLS.has(toolName)) throw new Failure('Unknown MCP server tool');
    const checked = contracts[toolName as AgentToolName].inputSchema.parse(input);
    // Only these tools get the polling context, and reviewGeneratedTake only when it names a
    // result. For the others `false` is spread, which adds nothing, so they get just the signal.
    const asksModel =
      toolName === 'read_image' ||
      toolName === 'analyze_video' ||
      (toolName === 'reviewGeneratedTake' && Boolean(checked.resultUrl));
    const modelOptions = { ...(asksModel && getManagedProviderPollingContext()), signal };
    const caller = {
      workflowId,
      stateWorkflowId,
      modelOptions,
      runId: `mcp-${toolCallId}`,
      conversationId: `mcp-${workflowId}`,
    };
    const result = await executeServerNewAgentTool(caller, {
      toolCallId,
      toolName,
      input: checked,
    });
    return { ...result };
  };
}
