import { useEffect } from 'react';
import { canGenerateNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { useActiveModelIds } from '../../models/available-models.ts';
import { openApiProviders } from '../../providers/open-api-providers.ts';
import { generateNode } from '../../queue/index.ts';
import { isFailureResolved } from '../../queue/resolved-failure.ts';
import { Button } from '../../ui/button.tsx';
import { clearOutlivedFailure } from '../actions/dismiss-error.ts';
import { useCardChrome } from './card-chrome.ts';
import styles from './image-content.module.css';
import { useOrderWords } from './order-words.ts';
import { useHasPrompt } from './readiness.ts';

interface GenerationFailureProps {
  id: string;
  /** A picture is visible behind the message, so the text needs a dark ground. */
  isOverPicture: boolean;
  /** What "Try again" does when it is not a new generation. */
  onRetry?(): void;
}

/**
 * The error of a failed generation, with advice and a button to try again. While the node's panel is
 * open, the panel tells the error, with the button to generate.
 */
export function GenerationFailure({ id, isOverPicture, onRetry }: GenerationFailureProps) {
  const message = useNodeField(id, 'errorMessage') || 'Generation failed';
  const { action, remedy } = useNodeField(id, 'generationErrorDetails') ?? {};
  // Without a prompt, another try would fail again, so there is no button for it.
  const hasWords = useHasPrompt(id);
  const isToldInPanel = useCardChrome(id) === 'panel';
  const activeModelIds = useActiveModelIds();
  const isOver = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node !== undefined && isFailureResolved(node, index, activeModelIds);
  });
  useEffect(() => {
    if (isOver) clearOutlivedFailure(id, message);
  }, [id, isOver, message]);
  const isMade = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && canGenerateNode(node);
  });
  const orderWords = useOrderWords(id);
  const canTryAgain = !isToldInPanel && (Boolean(onRetry) || (isMade && hasWords));
  const needsKey = remedy === 'api-providers';
  if (isToldInPanel && !needsKey) return null;
  return (
    <div
      className={styles.failure}
      data-over-picture={isOverPicture || undefined}
      data-testid="node-failure"
    >
      {!isToldInPanel && <strong title={message}>{message}</strong>}
      {!isToldInPanel && typeof action === 'string' && <span>{action}</span>}
      <div className={styles.remedies}>
        {needsKey && (
          <Button testId="node-open-api-providers" onClick={openApiProviders}>
            API Providers
          </Button>
        )}
        {canTryAgain && (
          <Button
            testId="node-try-again"
            title={onRetry ? undefined : orderWords}
            onClick={onRetry ?? (() => generateNode(id))}
          >
            Try again
          </Button>
        )}
      </div>
    </div>
  );
}
