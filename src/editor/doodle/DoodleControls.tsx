/*
 * Lays out the settings of the current tool, the tools, the colours and the button that clears
 * everything. The tool, its settings and the colour come from the doodle state, while whether
 * there is anything to clear comes from the edit snapshot. Clicks do not set state here but go
 * through the functions of doodle-edits, and the new values come back through the two stores. The
 * clear button merely opens the confirmation, which does the deleting itself.
 */
import { Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import { PanelIconButton, ToolPanel } from '../ToolPanel.tsx';
import { ClearDoodlesConfirmation } from './ClearDoodlesConfirmation.tsx';
import { CustomColor } from './CustomColor.tsx';
import { DoodleSettingsPanel } from './DoodleSettingsPanel.tsx';
import { DoodleToolPicture } from './DoodleToolPicture.tsx';
import styles from './doodle-controls.module.css';
import { applyDoodleColor, applyDoodleSettings, selectDoodleTool } from './doodle-edits.ts';
import { useDoodles } from './doodle-state.ts';
import { DOODLE_COLORS, DOODLE_TOOLS, isSameColor } from './doodle-tools.ts';
import { KeyHint } from './KeyHint.tsx';
import { keepFocus } from './keep-focus.ts';

/** The drawing tools, with their settings and colours. */
export function DoodleControls() {
  const editor = useEditor();
  const { playHoverSound, stopHoverSound, playClickSound } = useSounds();
  // The selector builds a new object on each call. useShallow compares its fields, so changes
  // elsewhere in the doodle state, such as a growing lasso, do not count as a change here.
  const { tool, settings, color } = useDoodles(
    useShallow(({ tool, settings, color }) => ({ tool, settings, color })),
  );
  const isEmpty = useEdit(({ snapshot }) => snapshot.doodleObjects.length === 0);
  // Whether the confirmation is open is known to the browser alone. It is shown and hidden through
  // this element, with no React state that could fall out of step when the browser closes it by
  // itself.
  const confirmation = useRef<HTMLDivElement>(null);
  const sounds = { onPointerEnter: playHoverSound, onPointerLeave: stopHoverSound };
  return (
    <ToolPanel label="Doodle controls" testId="image-edit-doodle-controls">
      <KeyHint />
      <div className={styles.controls}>
        <div className={styles.settings} data-testid="image-edit-doodle-settings">
          <DoodleSettingsPanel
            tool={tool}
            settings={settings}
            onChange={(changed) => applyDoodleSettings(editor, changed)}
          />
        </div>
        <fieldset className={styles.tools} aria-label="Doodle accessories">
          {DOODLE_TOOLS.map(({ id, label, tip }) => (
            <Tooltip key={id} label={tip}>
              <button
                type="button"
                className={styles.tool}
                aria-label={label}
                aria-pressed={id === tool}
                data-active={id === tool}
                data-testid={`image-edit-doodle-accessory-${id}`}
                {...sounds}
                onClick={() => {
                  // Choosing the current tool again is no change, so it makes no sound and does
                  // not run the selection step.
                  if (id === tool) return;
                  playClickSound();
                  // A press outside closes an "auto" popover anyway, but a tool button worked by
                  // the keyboard does not, and the question would stay open over another tool.
                  confirmation.current?.hidePopover();
                  selectDoodleTool(editor, id);
                }}
              >
                <DoodleToolPicture tool={id} color={color} />
              </button>
            </Tooltip>
          ))}
        </fieldset>
        <fieldset
          className={styles.colors}
          aria-label="Doodle color"
          data-testid="image-edit-doodle-color-grid"
        >
          {DOODLE_COLORS.map(({ label, value }) => (
            <Tooltip key={value} label={label}>
              <button
                type="button"
                className={styles.swatch}
                style={{ background: value }}
                aria-label={`${label} doodle color`}
                aria-pressed={isSameColor(color, value)}
                {...sounds}
                {...keepFocus}
                onClick={() => applyDoodleColor(editor, value)}
              />
            </Tooltip>
          ))}
          <CustomColor />
        </fieldset>
        <PanelIconButton
          label="Clear all doodles"
          tip="Clear all"
          testId="image-edit-doodle-clear-all"
          className={styles.clear}
          disabled={isEmpty}
          {...sounds}
          onClick={() => confirmation.current?.showPopover()}
        >
          <Trash2 size={20} aria-hidden />
        </PanelIconButton>
        <ClearDoodlesConfirmation ref={confirmation} />
      </div>
    </ToolPanel>
  );
}
