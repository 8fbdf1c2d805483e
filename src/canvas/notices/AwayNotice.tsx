import { useEffect, useReducer } from 'react';
import { useCanvas } from '../../document/store.ts';
import { Button } from '../../ui/button.tsx';
import { FloatingNotice } from '../../ui/floating-notice.tsx';
import { watchVisibleArea } from '../surface/surface-element.ts';
import { fitWorkflow } from '../view/focus.ts';
import { isOutOfSight } from '../view/visible-nodes.ts';
import styles from './away-notice.module.css';

/** A notice with a button back to the nodes, when none of them is in view. */
export function AwayNotice() {
  // A smaller window, too, can leave them out of view.
  const [, lookAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => watchVisibleArea(lookAgain), []);
  const isAway = useCanvas(isOutOfSight);
  return (
    <FloatingNotice
      about={isAway || undefined}
      role="status"
      testId="away-notice"
      className={styles.notice}
    >
      {() => (
        <>
          You’re away from your workflow
          <Button testId="back-to-workflow" onClick={fitWorkflow}>
            Back to Workflow
          </Button>
        </>
      )}
    </FloatingNotice>
  );
}
