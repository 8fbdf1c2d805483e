import { useEdit } from '../editor-context.tsx';
import { fullSizeOf, MAX_OUTPUT_LONG_SIDE } from '../render/edited-crop.ts';
import { ToolPanel } from '../ToolPanel.tsx';
import styles from './ai-panels.module.css';
import { ToolAction } from './ToolAction.tsx';
import { aiToolInputCrop } from './tool-input.ts';

/** How many times as wide and as high the service makes a picture. */
const UPSCALE_FACTOR = 2;

export function UpscaleControls() {
  const isLargeAlready = useEdit(({ naturalSize, snapshot }) => {
    const { width, height } = fullSizeOf(naturalSize, snapshot, aiToolInputCrop(snapshot));
    return Math.max(width, height) > UPSCALE_FACTOR * MAX_OUTPUT_LONG_SIDE;
  });
  return (
    <ToolPanel label="Upscale controls" testId="image-edit-upscale-controls">
      <div className={styles.row}>
        <div className={styles.words}>
          <h2>Crisp upscale</h2>
          <p>
            {isLargeAlready
              ? 'This picture is larger already than it would come back.'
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
