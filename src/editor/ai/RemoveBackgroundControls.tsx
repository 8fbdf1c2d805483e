/*
 * Offers background removal together with a pixel eraser for touching up the result. The eraser's
 * switch and thickness live in the doodle state, whereas the erasures themselves are strokes in
 * the snapshot of the edit. The thickness slider appears only while the eraser is on. Everything
 * here is disabled while the editor is busy, and resetting goes through a confirmation instead of
 * clearing the strokes directly.
 */
import { Eraser, RotateCcw, Scissors } from 'lucide-react';
import { DoodleSettingSlider } from '../doodle/DoodleSettingSlider.tsx';
import { doodlesOf, useDoodles } from '../doodle/doodle-state.ts';
import { useEdit, useEditor } from '../editor-context.tsx';
import { PanelIconButton, ToolPanel } from '../ToolPanel.tsx';
import styles from './ai-panels.module.css';
import { ToolAction } from './ToolAction.tsx';
import { useSizeLoss } from './tool-input.ts';

/** The controls for removing the background, with an eraser for what was left of it. */
export function RemoveBackgroundControls() {
  const editor = useEditor();
  const isBusy = useEdit(({ busyWith }) => busyWith !== undefined);
  // Depends on the strokes in the snapshot and not on the eraser's switch, so erasures can still
  // be reset after the eraser has been turned off.
  const hasErasures = useEdit(({ snapshot }) => snapshot.pixelEraseStrokes.length > 0);
  const sizeLoss = useSizeLoss();
  const { isOn, size } = useDoodles(({ pixelEraser }) => pixelEraser);
  // Takes only the field that changes and fills in the other from the current render, so that a
  // complete `pixelEraser` is stored. With the eraser on at 8 pixels, `change({ size: 12 })`
  // stores on and 12, and `change({ isOn: false })` stores off and 8, which keeps the thickness
  // for the next time.
  const change = (pixelEraser: Partial<{ isOn: boolean; size: number }>) =>
    doodlesOf(editor).setState({ pixelEraser: { isOn, size, ...pixelEraser } });
  return (
    <ToolPanel label="Remove background controls" testId="image-edit-remove-background-controls">
      <div className={styles.row}>
        <div className={styles.words}>
          <h2>Remove Background</h2>
          <p>
            {sizeLoss ??
              'Preserve the subject and remove background. Use eraser for cleaning up unwanted artifacts.'}
          </p>
        </div>
        {isOn && (
          <div className={styles.thickness}>
            <DoodleSettingSlider
              label="Thickness"
              testId="image-edit-pixel-eraser-size"
              value={size}
              min={2}
              max={20}
              step={2}
              suffix={'px'}
              spokenValue={`${size} pixels`}
              disabled={isBusy}
              onChange={(size) => change({ size })}
            />
          </div>
        )}
        <PanelIconButton
          label="Pixel eraser"
          testId="image-edit-pixel-eraser-toggle"
          aria-pressed={isOn}
          disabled={isBusy}
          onClick={() => change({ isOn: !isOn })}
        >
          <Eraser size={20} aria-hidden />
        </PanelIconButton>
        <PanelIconButton
          label="Reset all pixel erasures"
          tip="Reset erasures"
          testId="image-edit-reset-pixel-erasures"
          disabled={isBusy || !hasErasures}
          onClick={() => editor.openConfirmation('reset-pixel-erasures')}
        >
          <RotateCcw size={20} aria-hidden />
        </PanelIconButton>
        <ToolAction tool="remove-background" icon={<Scissors size={16} aria-hidden />}>
          Remove
        </ToolAction>
      </div>
    </ToolPanel>
  );
}
