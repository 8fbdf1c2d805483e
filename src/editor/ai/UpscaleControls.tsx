import { ToolPanel } from '../ToolPanel.tsx';
import styles from './ai-panels.module.css';
import { ToolAction } from './ToolAction.tsx';

export const UpscaleControls = () => (
  <ToolPanel label="Upscale controls" testId="image-edit-upscale-controls">
    <div className={styles.row}>
      <div className={styles.words}>
        <h2>Crisp upscale</h2>
        <p>Enhances resolution, small details, and faces.</p>
      </div>
      <ToolAction tool="upscale">Upscale</ToolAction>
    </div>
  </ToolPanel>
);
