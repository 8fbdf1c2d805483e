/*
 * Offers the upscale tool, or explains why it is disabled when the picture is already large. The
 * decision uses the size of the crop that would be sent to the tool, not that of the whole
 * picture.
 */
import { useEdit } from '../editor-context.tsx';
import { fullSizeOf } from '../render/edited-crop.ts';
import { ToolPanel } from '../ToolPanel.tsx';
import styles from './ai-panels.module.css';
import { ToolAction } from './ToolAction.tsx';
import { aiToolInputCrop, isWorthUpscaling } from './tool-input.ts';

export function UpscaleControls() {
  // Only the longer side counts, so 3000 × 2000 is judged by 3000. The selector returns a plain
  // boolean, which spares a redraw for edits that leave the answer the same.
  const isLargeAlready = useEdit(({ naturalSize, snapshot }) => {
    const { width, height } = fullSizeOf(naturalSize, snapshot, aiToolInputCrop(snapshot));
    return !isWorthUpscaling(Math.max(width, height));
  });
  return (
    <ToolPanel label="Upscale controls" testId="image-edit-upscale-controls">
      <div className={styles.row}>
        <div className={styles.words}>
          <h2>Crisp upscale</h2>
          <p>
            {isLargeAlready
              ? 'This picture is large already, and would hardly grow.'
              : 'Enhances resolution, small details, and faces.'}
          </p>
        </div>
        <ToolAction tool="upscale" disabled={isLargeAlready}>
          Upscale
        </ToolAction>
      </div>
    </ToolPanel>
  );
}
