/*
 * Subscribes components to several store values at once through a selector that may build a new
 * object on each call. The latest object is kept in a ref and handed back while its fields stay
 * equal, so the store sees an unchanged reference.
 */
import { useRef } from 'react';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes } from './node-index.ts';
import { type Scene, useNodes, useScene } from './store.ts';

/** Reads several values at once. The component renders again when one of them changes. */
export function useSceneValues<Values extends object>(
  select: (scene: Scene) => Values | undefined,
) {
  const keep = useLastValues<Values>();
  return useScene((scene) => keep(select(scene)));
}

/** Reads several values of one node. */
export function useNodeValues<Values extends object>(
  id: string,
  select: (node: WorkflowNode) => Values | undefined,
) {
  const keep = useLastValues<Values>();
  return useNodes((nodes) => {
    // An id without a node gives undefined, and the selector isn't called.
    const node = indexNodes(nodes).get(id);
    return keep(node && select(node));
  });
}

function useLastValues<Values extends object>() {
  const last = useRef<Values>(undefined);
  return (values: Values | undefined) => {
    if (!hasSameValues(last.current, values)) last.current = values;
    return last.current;
  };
}

function hasSameValues<Values extends object>(a: Values | undefined, b: Values | undefined) {
  if (!a || !b) return a === b;
  // Fields are compared by identity, so a nested object that is rebuilt each time counts as a
  // change.
  for (const name in b) if (!Object.is(a[name], b[name])) return false;
  // Catches a name that only the earlier object has.
  for (const name in a) if (!(name in b)) return false;
  return true;
}
