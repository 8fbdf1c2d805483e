import { Failure, messageOf } from '../../shared/failure.ts';
import { ALREADY_RUNNING } from '../../shared/generation-answers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { completeNodeSettings, refuseOrder } from '../document/changes/node-order.ts';
import { assemblePrompt } from '../document/inputs/prompt.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { createActiveRuns } from './active-runs.ts';
import { isAnswerLost, isCancelled } from './answers.ts';
import { createRunCancelling, type RunCancellingDependencies } from './cancel-runs.ts';
import { findMaker } from './makers.ts';
import { describeFailure, explainFailure } from './node-failure.ts';
import { inputsBefore, type MediaServices, type NodeRun, type RunContext } from './node-run.ts';
import { hasRequiredPrompt, MISSING_PROMPT } from './required-prompt.ts';
import { stateAfterCancel } from './state-after-cancel.ts';

interface RunnerDependencies extends MediaServices, RunCancellingDependencies {
  /** The ids of the models that are enabled and whose provider is connected. */
  activeModelIds(): ReadonlySet<string>;
  resolveWorkflowId(): Promise<string | undefined>;
}

/** Creates the functions that run and cancel the generations of this window. */
export function createGenerationRunner(dependencies: RunnerDependencies) {
  const { canvas, updateNode, resolveWorkflowId, onResults } = dependencies;
  const runs = createActiveRuns(canvas, updateNode);

  /** Completes the settings of a node and shows it as loading. */
  function begin(planned: WorkflowNode, nodes: NodeIndex, context: RunContext) {
    const complete = (node: WorkflowNode) => completeNodeSettings(node, nodes);
    // The card may have other settings than the order by now.
    canvas.correctUnsaved([{ id: planned.id, patch: complete }]);
    const node = { ...planned, ...complete(planned) };
    const own = runs.begin(node, nodes, assemblePrompt(node, nodes), context);
    // Words that are written after the order, without leaving the field, are an undo step of their own.
    canvas.endStep();
    own.run.change({
      status: 'loading',
      generationJobId: own.run.jobId,
      generationStartTime: context.askedAt ?? Date.now(),
      generationCancelable: true,
      errorMessage: undefined,
      generationErrorDetails: undefined,
      generationRecoveryLabel: undefined,
    });
    return own;
  }

  async function handleGenerate(nodeId: string, context: RunContext = {}) {
    const node = canvas.getNode(nodeId);
    const { nodes = canvas.getNodeIndex() } = context;
    const planned = nodes.get(nodeId);
    const make = planned && findMaker(planned);
    if (!node || !planned || !make) return logStep('node-missing', nodeId);
    // A node that is loading without a run in this window waits for the result of an earlier
    // session.
    if (runs.isActive(nodeId) || node.status === 'loading') {
      return logStep('duplicate-start-blocked', nodeId);
    }
    const refusal = hasRequiredPrompt(planned, nodes)
      ? refuseOrder(planned, nodes, dependencies.activeModelIds())
      : MISSING_PROMPT;
    if (refusal) {
      logStep('order-refused', nodeId);
      updateNode(nodeId, explainFailure(refusal.message, refusal));
      return;
    }
    const own = canvas.notifyOnce(() => begin(planned, nodes, context));
    const { run } = own;
    let workflowId: string | undefined;
    logStep('start', nodeId);
    try {
      workflowId = await resolveWorkflowId();
      // If another canvas was opened meanwhile, nothing is ordered.
      if (!run.isCurrent()) return;
      if (!workflowId) throw new Failure('Save the workflow before starting generation.');
      await make(run, workflowId, dependencies);
      if (run.isCurrent() && run.latest().status === 'success') onResults(nodeId);
    } catch (error) {
      fail(run, error, workflowId);
    } finally {
      runs.finish(own);
    }
  }

  return {
    handleGenerate,
    ...createRunCancelling(runs, dependencies),
    /** Whether this window is generating the node. */
    isGenerationActive: runs.isActive,
  };
}

function fail(run: NodeRun, error: unknown, workflowId?: string) {
  if (!run.isCurrent()) return logStep('stale-failure-ignored', run.node.id);
  if (isCancelled(error)) return run.change(stateAfterCancel(run.node));
  console.error('[Generation] Failed:', messageOf(error));
  // The node stays "loading", and recovery fetches the result by the job's id.
  if (isAnswerLost(error)) return;
  if (messageOf(error).includes(ALREADY_RUNNING)) {
    // The running generation has another id and an earlier start, so both are cleared.
    run.change({
      status: 'loading',
      generationJobId: undefined,
      generationStartTime: undefined,
      errorMessage: `Generation is ${ALREADY_RUNNING}. Waiting for the existing run to finish.`,
    });
    return;
  }
  const { jobId, runId } = run;
  run.change({
    ...inputsBefore(run.node),
    generationCancelable: undefined,
    ...describeFailure(run.node, error, { instanceId: jobId, workflowId, runId, jobId }),
  });
}

const logStep = (label: string, nodeId: string) =>
  console.debug('[Generation Debug]', JSON.stringify({ label, nodeId }));
