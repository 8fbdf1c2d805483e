import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { patchOf } from '../document/document.ts';
import type { NodeIndex } from '../document/node-index.ts';
import type { Canvas } from '../document/store.ts';
import type { UpdateNode } from './node-changes.ts';
import type { NodeRun, RunContext } from './node-run.ts';

export interface ActiveRun {
  run: NodeRun;
  stoppedVariations: Set<number>;
  isCancelled: boolean;
}

export type ActiveRuns = ReturnType<typeof createActiveRuns>;

/** The generations that this window is running, at most one for each node. */
export function createActiveRuns(canvas: Canvas, updateNode: UpdateNode) {
  const active = new Map<string, ActiveRun>();
  return {
    of: (nodeId: string) => active.get(nodeId),

    isActive: (nodeId: string) => active.get(nodeId)?.run.isCurrent() === true,

    begin(node: WorkflowNode, nodes: NodeIndex, prompt: string, context: RunContext) {
      const { openings } = canvas.getState();
      const stoppedVariations = new Set<number>();
      let seen = node;
      const run: NodeRun = {
        ...context,
        node,
        nodes,
        prompt,
        jobId: context.jobId ?? `${Date.now()}-${Math.random().toString(36).slice(2)}`,
        stoppedVariations,
        isCurrent: () => !own.isCancelled && canvas.getState().openings === openings,
        latest() {
          seen = canvas.getNode(node.id) ?? seen;
          return seen;
        },
        change(update) {
          if (!run.isCurrent()) return;
          seen = { ...run.latest(), ...patchOf(update, run.latest()) };
          updateNode(node.id, update);
        },
      };
      const own: ActiveRun = { run, stoppedVariations, isCancelled: false };
      active.set(node.id, own);
      return own;
    },

    /** Ends a run so that its results are ignored. The node can be generated again right away. */
    cancel(own: ActiveRun) {
      own.isCancelled = true;
      active.delete(own.run.node.id);
    },

    /** Removes a finished run, unless another run of the node has replaced it meanwhile. */
    finish(own: ActiveRun) {
      const { id } = own.run.node;
      if (active.get(id) === own) active.delete(id);
    },
  };
}
