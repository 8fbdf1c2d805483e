/*
 * Shows a notice with a way back for as long as the viewport counts as resisted, given the visible
 * surface and the bounds of the nodes. The button hands over to fitWorkflow, and the flight it
 * starts changes the viewport that this selector reads.
 */
import { Button } from '../../ui/button.tsx';
import { useLingering } from '../../ui/use-lingering.ts';
import { isViewportResisted } from '../model/viewport.ts';
import { useCanvas } from '../store.ts';
import { contentBounds, surfaceSize } from '../surface/surface-element.ts';
import styles from './away-notice.module.css';
import { fitWorkflow } from './focus.ts';

/** Nobody has to search an unbounded canvas for their work. */
export function AwayNotice() {
  const isAway = useCanvas(({ nodes, viewport }) =>
    isViewportResisted(viewport, surfaceSize(), contentBounds(nodes)),
  );
  // While the notice is leaving it is still rendered, but inert, so its button can't be pressed
  // again.
  const { shown, isLeaving } = useLingering(isAway || undefined);
  if (!shown) return null;
  return (
    <div
      className={styles.notice}
      role="status"
      data-testid="away-notice"
      data-leaving={isLeaving || undefined}
      inert={isLeaving}
    >
      You’re away from your workflow
      <Button testId="back-to-workflow" onClick={fitWorkflow}>
        Back to Workflow
      </Button>
    </div>
  );
}
