/*
 * Joins the controls for one current effect, which is derived on each render from the tool's own
 * state and the effects in the edit snapshot. The name tag, the value and the slider read that
 * same object, so they agree with each other. Changes go back through the adjustment state or the
 * slider, and the panel keeps no state of its own.
 */
import { RotateCcw, Trash2 } from 'lucide-react';
import { useStore } from 'zustand';
import { Button } from '../../ui/button.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import { PanelIconButton, ToolPanel } from '../ToolPanel.tsx';
import { adjustStateOf, currentEffect } from './adjust-state.ts';
import styles from './adjustments-panel.module.css';
import { CompareButton } from './CompareButton.tsx';
import { Dials, Looks } from './choices.tsx';
import { EffectNameTag } from './EffectNameTag.tsx';
import { EffectSlider } from './EffectSlider.tsx';
import { useLookPreviews } from './look-previews.ts';

/** The panel for adjustments, such as exposure, and for looks. */
export function AdjustmentsPanel() {
  // The store belongs to the editor and not to this panel, so the mode and the selected adjustment
  // are still there when the panel is mounted again.
  const adjust = adjustStateOf(useEditor());
  // Starting a comparison sets `hasCompared`, so the hint in the name tag goes away during the
  // first hold.
  const { mode, selectedAdjustmentId, hasCompared } = useStore(adjust);
  const effects = useEdit(({ snapshot }) => snapshot.effects);
  // While the editor is busy, the controls of the panel are all disabled together.
  const disabled = useEdit(({ busyWith }) => busyWith !== undefined);
  // In the look mode this is the strength of the active look, from 0 to 100, and in the adjustment
  // mode the selected adjustment with its own range.
  const current = currentEffect({ mode, selectedAdjustmentId }, effects);
  useLookPreviews();
  return (
    <>
      <EffectNameTag label={current.label} isExplained={current.isSeen && !hasCompared} />
      <ToolPanel label="Adjustment and filter controls" testId="image-edit-adjustments">
        <fieldset
          className={styles.controls}
          aria-label="Image adjustments"
          data-testid="image-edit-adjustment-controls"
          data-mode={mode}
        >
          {mode === 'adjust' ? <Dials disabled={disabled} /> : <Looks disabled={disabled} />}
          <div className={styles.row}>
            <div className={styles.side}>
              <PanelIconButton
                label="Reset current effect"
                tip="Reset"
                testId="image-edit-effect-reset"
                disabled={disabled}
                onClick={() => {
                  // Goes back to the default value, which for a look is full strength: one at 40
                  // returns to 100 and stays selected.
                  adjust.resetCurrent();
                  // The label from before the reset still fits, since a reset changes neither the
                  // mode nor the selection.
                  speak(`${current.label} is reset`);
                }}
              >
                <RotateCcw size={20} aria-hidden />
              </PanelIconButton>
              <CompareButton
                disabled={disabled}
                onHoldStart={adjust.startComparing}
                onHoldEnd={adjust.endComparing}
              />
              <span className={styles.value} aria-hidden>
                {current.value}
              </span>
            </div>
            <EffectSlider effect={current} disabled={disabled} />
            <div className={styles.side}>
              <PanelIconButton
                label={mode === 'adjust' ? 'Reset all effects' : 'Remove filter and exit filters'}
                tip={mode === 'adjust' ? 'Reset all' : 'Remove filter'}
                testId="image-edit-effect-trash"
                disabled={disabled}
                onClick={adjust.trash}
              >
                <Trash2 size={20} aria-hidden />
              </PanelIconButton>
              <Button
                testId="image-edit-effect-mode"
                disabled={disabled}
                onClick={adjust.toggleMode}
              >
                {mode === 'adjust' ? 'Filters' : 'Apply'}
              </Button>
            </div>
          </div>
        </fieldset>
      </ToolPanel>
    </>
  );
}
