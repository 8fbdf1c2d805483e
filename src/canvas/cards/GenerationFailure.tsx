import { generateNode } from '../../generation/generate-node.ts';
import { Button } from '../../ui/button.tsx';
import { useNodeField } from '../store.ts';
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
  const canRetry = type === 'Image' || type === 'Video';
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
