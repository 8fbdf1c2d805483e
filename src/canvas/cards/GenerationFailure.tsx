import { generateNode } from '../../generation/generate-node.ts';
import { saysEnough } from '../../generation/runner.ts';
import { Button } from '../../ui/button.tsx';
import { indexNodes } from '../model/node-index.ts';
import { useNodeField, useScene } from '../store.ts';
import styles from './image-content.module.css';

interface GenerationFailureProps {
  id: string;
  /** An earlier picture stays in sight above the words. */
  isOverPicture: boolean;
}

/** What went wrong, what helps, and another try. */
export function GenerationFailure({ id, isOverPicture }: GenerationFailureProps) {
  const message = useNodeField(id, 'errorMessage') || 'Generation failed';
  const action = useNodeField(id, 'generationErrorDetails')?.action;
  const type = useNodeField(id, 'type');
  // Without a word to go by, another try would only end the same way.
  const hasWords = useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && saysEnough(node, index);
  });
  const canRetry = (type === 'Image' || type === 'Video') && hasWords;
  return (
    <div
      className={styles.failure}
      data-over-picture={isOverPicture || undefined}
      data-testid="node-failure"
    >
      <strong>{message}</strong>
      {typeof action === 'string' && <span>{action}</span>}
      {canRetry && (
        <Button
          testId="node-try-again"
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => generateNode(id)}
        >
          Try again
        </Button>
      )}
    </div>
  );
}
