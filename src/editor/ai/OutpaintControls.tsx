/*
 * Lets the user pick a shape and a prompt for outpainting, have the prompt polished, reset both,
 * and start the tool. The settings live in the editor's AI store, while only the open menu is
 * state of the component. The panel shows either the row of controls or the aspect menu, so just
 * one of them is mounted at a time. Polishing and applying both wait for the prepared preview,
 * which is read here but made elsewhere.
 */
import { RotateCcw, WandSparkles } from 'lucide-react';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { AspectRatioMenu } from '../crop/AspectRatioMenu.tsx';
import { AspectIcon, aspectText, OUTPAINT_ASPECT_PRESETS } from '../crop/aspects.tsx';
import { useEdit, useEditor, useEscape } from '../editor-context.tsx';
import { PanelIconButton, ToolPanel } from '../ToolPanel.tsx';
import styles from './ai-panels.module.css';
import {
  aiStateOf,
  DEFAULT_OUTPAINT_PROMPT,
  extendsPicture,
  OUTPAINT_SETTINGS,
  useAi,
} from './ai-state.ts';
import { polishOutpaintPrompt } from './polish-prompt.ts';
import { ToolAction } from './ToolAction.tsx';

/** The controls for extending a picture: its new shape, and a description of what to add. */
export function OutpaintControls() {
  const editor = useEditor();
  const ai = aiStateOf(editor);
  const aspect = useAi(({ outpaintAspect }) => outpaintAspect);
  const prompt = useAi(({ outpaintPrompt }) => outpaintPrompt);
  const isReady = useAi(({ outpaintPreview }) => outpaintPreview !== undefined);
  // Compares the proportions of the chosen shape with those of the preview. A 1600 × 900 preview
  // and 16:9 give a ratio of 1, whose logarithm is 0, so Apply stays disabled. A 1200 × 900
  // preview gives about 1.33, whose logarithm of 0.29 is above the tolerance of 0.02.
  const isExtended = useAi(extendsPicture);
  const busyWith = useEdit((edit) => edit.busyWith);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const toggle = useRef<HTMLButtonElement>(null);
  const closeMenu = () => {
    // The toggle button isn't mounted while the menu is shown, so its ref is empty. Rendering at
    // once brings the button back before the next line focuses it; with an ordinary update there
    // would be nothing to focus yet.
    flushSync(() => setMenuOpen(false));
    toggle.current?.focus({ preventScroll: true });
  };
  useEscape(isMenuOpen, closeMenu);
  const isBusy = busyWith !== undefined;
  // This early return has to stay below the hooks, because React needs the same hooks in the same
  // order whether the menu is open or not.
  if (isMenuOpen) {
    return (
      <ToolPanel label="Outpaint controls" testId="image-edit-outpaint-controls" isWide>
        <AspectRatioMenu
          aspect={aspect}
          ariaLabel="Outpaint aspect ratio"
          options={OUTPAINT_ASPECT_PRESETS}
          testId="image-edit-outpaint-aspect-menu"
          testIdPrefix="image-edit-outpaint-aspect"
          onChange={(outpaintAspect) => {
            // The mark has to come first: setting the aspect runs the store's subscriber at once,
            // and that already changes the extended ratio of the view.
            editor.view.markViewTransition();
            ai.setState({ outpaintAspect });
          }}
          onClose={closeMenu}
        />
      </ToolPanel>
    );
  }
  return (
    <ToolPanel label="Outpaint controls" testId="image-edit-outpaint-controls">
      <div className={styles.row}>
        <textarea
          className={styles.prompt}
          aria-label="Outpaint prompt"
          data-testid="image-edit-outpaint-prompt"
          data-keeps-history
          placeholder={DEFAULT_OUTPAINT_PROMPT}
          rows={3}
          value={prompt}
          disabled={isBusy}
          onChange={({ currentTarget }) => ai.setState({ outpaintPrompt: currentTarget.value })}
        />
        <Button
          ref={toggle}
          testId="image-edit-outpaint-aspect-toggle"
          className={styles.aspect}
          aria-label={`Outpaint aspect ratio ${aspectText(aspect)}`}
          icon={<AspectIcon aspect={aspect} size={16} />}
          disabled={isBusy}
          onClick={() => setMenuOpen(true)}
        >
          {aspectText(aspect)}
        </Button>
        <PanelIconButton
          label="Polish outpaint prompt with AI"
          tip="Polish prompt"
          testId="image-edit-polish-outpaint-prompt"
          disabled={isBusy || !isReady}
          onClick={() => polishOutpaintPrompt(editor)}
        >
          {busyWith === 'polishing' ? (
            <Spinner size={20} />
          ) : (
            <WandSparkles size={20} aria-hidden />
          )}
        </PanelIconButton>
        <PanelIconButton
          label="Reset outpaint settings"
          tip="Reset"
          testId="image-edit-reset-outpaint"
          disabled={isBusy}
          onClick={() => {
            // The settings hold only the aspect and the prompt, and the store merges them in. The
            // prepared preview and the records of upscaled pictures therefore survive a reset.
            ai.setState(OUTPAINT_SETTINGS);
            editor.session.store.setState({ error: '' });
            editor.view.resetView();
          }}
        >
          <RotateCcw size={20} aria-hidden />
        </PanelIconButton>
        <ToolAction tool="outpaint" disabled={!(isReady && isExtended)}>
          Apply
        </ToolAction>
      </div>
    </ToolPanel>
  );
}
