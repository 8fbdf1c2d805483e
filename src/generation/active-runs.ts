import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { patchOf } from '../document/document.ts';
import type { NodeIndex } from '../document/node-index.ts';
import type { Canvas } from '../document/store.ts';
import type { ChangeNode } from './node-changes.ts';
import type { Run, RunContext } from './run.ts';

export interface ActiveRun {
  run: Run;
  stoppedVariations: Set<number>;
  isCancelled: boolean;
}

export type ActiveRuns = ReturnType<typeof createActiveRuns>;

/** The runs of this window that are under way, one for each node. */
export function createActiveRuns(canvas: Canvas, changeNode: ChangeNode) {
  const active = new Map<string, ActiveRun>();
  return {
    of: (nodeId: string) => active.get(nodeId),

    isActive: (nodeId: string) => active.get(nodeId)?.run.isCurrent() === true,

    begin(node: WorkflowNode, nodes: NodeIndex, prompt: string, context: RunContext) {
      const { openings } = canvas.getState();
      const stoppedVariations = new Set<number>();
      let seen = node;
      const run: Run = {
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
          changeNode(node.id, update);
        },
      };
      const own: ActiveRun = { run, stoppedVariations, isCancelled: false };
      active.set(node.id, own);
      return own;
    },

    /** Whatever it still brings is not written, and the node may be made anew. */
    cancel(own: ActiveRun) {
      own.isCancelled = true;
      active.delete(own.run.node.id);
    },

    /** It has come to its own end. By then another run of the node may be under way. */
    finish(own: ActiveRun) {
      const { id } = own.run.node;
      if (active.get(id) === own) active.delete(id);
    },
  };
}
