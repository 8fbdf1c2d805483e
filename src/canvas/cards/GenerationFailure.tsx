import { useEffect } from 'react';
import { canGenerateNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { generateNode } from '../../queue/index.ts';
import { hasOutlivedFailure } from '../../queue/outlived-failure.ts';
import { Button } from '../../ui/button.tsx';
import { endFailure } from '../actions/dismiss-error.ts';
import styles from './image-content.module.css';
import { useSaysEnough } from './readiness.ts';

interface GenerationFailureProps {
  id: string;
  /** An earlier picture, or what was to be used, stays in sight above the words. */
  isOverPicture: boolean;
  /** Where another try is something else than to generate. */
  onRetry?(): void;
}

/** What went wrong, what helps, and another try. */
export function GenerationFailure({ id, isOverPicture, onRetry }: GenerationFailureProps) {
  const message = useNodeField(id, 'errorMessage') || 'Generation failed';
  const action = useNodeField(id, 'generationErrorDetails')?.action;
  // Without a word to go by, another try would only end the same way.
  const hasWords = useSaysEnough(id);
  const isOver = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && hasOutlivedFailure(node, index);
  });
  useEffect(() => {
    if (isOver) endFailure(id, message);
  }, [id, isOver, message]);
  const isMade = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && canGenerateNode(node);
  });
  return (
    <div
      className={styles.failure}
      data-over-picture={isOverPicture || undefined}
      data-testid="node-failure"
    >
      <strong>{message}</strong>
      {typeof action === 'string' && <span>{action}</span>}
      {(onRetry || (isMade && hasWords)) && (
        <Button
          testId="node-try-again"
          onPointerDown={(event) => event.stopPropagation()}
          onClick={onRetry ?? (() => generateNode(id))}
        >
          Try again
        </Button>
      )}
    </div>
  );
}
