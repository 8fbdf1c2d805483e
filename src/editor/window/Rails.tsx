/*
 * Builds the two columns of buttons beside the picture: tools on the left, view controls on the
 * right. Both describe their buttons as a list of items and leave the drawing to the same rail
 * component. Their place and colour theme follow the view's state, while the busy state and the
 * active tool decide what can be pressed. Clicks go to the editor, the view or the undo functions,
 * and the changed state then comes back through the hooks.
 */
import { Check, Copy, Lock, Redo2, Undo2, ZoomIn, ZoomOut } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Spinner } from '../../ui/spinner.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { MAX_ZOOM_PERCENT, MIN_ZOOM_PERCENT } from '../model/geometry.ts';
import { useSettledText } from '../use-settled-text.ts';
import { placeRail } from '../view-layout.ts';
import { sampleRailBackdropTone } from './backdrop-theme.ts';
import { copyEditedImage } from './save-edits.ts';
import styles from './stage.module.css';
import { ToolRail, type ToolRailItem } from './ToolRail.tsx';
import { EDITOR_TOOLS } from './tools.tsx';
import { redo, undo } from './undo.ts';

const ICON = 20;

interface RailPlaceProps {
  side: 'left' | 'right';
  children: ReactNode;
}

/** Places a rail beside the picture, or over it when there is no room. */
function RailPlace({ side, children }: RailPlaceProps) {
  // The place is calculated anew on each read. The shallow comparison keeps the earlier object
  // while its values are equal; without it, each read would look like a change.
  const column = useView(useShallow(({ stage, zoomLayout }) => placeRail(side, stage, zoomLayout)));
  const isPictureHidden = useEdit(({ activeTool }) => activeTool === 'outpaint');
  // Needs the column from above, since the tone is sampled where the rail lies. The hook runs for
  // the extending tool too, as hooks can't be skipped, but its result is left out there.
  const theme = useView((view) => sampleRailBackdropTone(column, view));
  return (
    <div
      className={styles.rail}
      style={column}
      data-canvas-theme={isPictureHidden ? undefined : theme}
      data-testid={`image-edit-${side}-toolbar-anchor`}
    >
      {children}
    </div>
  );
}

export function ToolChoice() {
  const { selectTool } = useEditor();
  const activeTool = useEdit((edit) => edit.activeTool);
  const busyWith = useEdit((edit) => edit.busyWith);
  // Work of any kind disables all the tools. The spinner replaces an icon only where the work
  // carries that tool's own ID, so saving, for instance, blocks the tools without marking one.
  const items = EDITOR_TOOLS.map(
    ({ id, label, icon: Icon }): ToolRailItem => ({
      id,
      label,
      testId: `image-edit-tool-${id}`,
      content: busyWith === id ? <Spinner size={ICON} /> : <Icon size={ICON} aria-hidden />,
      active: id === activeTool,
      disabled: busyWith !== undefined,
      onClick: () => selectTool(id),
    }),
  );
  return (
    <RailPlace side="left">
      <ToolRail ariaLabel="Image editing tools" items={items} tooltipPlacement="right" />
    </RailPlace>
  );
}

/** The buttons for zoom, undo and redo, and for copying the result. */
export function ViewControls() {
  const editor = useEditor();
  const { view } = editor;
  const copying = useCopying();
  const isBusy = useEdit(({ busyWith }) => busyWith !== undefined);
  const isLocked = useEdit(({ activeTool }) => activeTool === 'outpaint');
  // The extending tool shows the picture as a whole, so the readout says 100 whatever zoom is
  // stored.
  const zoom = useView(({ zoomPercent }) => (isLocked ? 100 : zoomPercent));
  // One decimal is enough to show each step of the buttons: 110 gives "1.1x" and 120 gives "1.2x".
  // A zoom in between is rounded, so 134 gives "1.3x".
  const factor = `${(zoom / 100).toFixed(1)}x`;
  const items: ToolRailItem[] = [
    {
      id: 'zoom-readout',
      label: isLocked ? 'Zoom locked at 1.0x' : `Zoom ${factor}`,
      testId: 'image-edit-zoom-readout',
      content: isLocked ? <Lock size={16} data-testid="image-edit-zoom-lock" /> : factor,
      active: true,
      statusText: `Zoom ${useSettledText(factor)}`,
    },
    {
      id: 'zoom-in',
      label: 'Zoom in',
      testId: 'image-edit-zoom-in',
      content: <ZoomIn size={ICON} aria-hidden />,
      disabled: isBusy || isLocked || zoom >= MAX_ZOOM_PERCENT,
      repeatOnHold: true,
      // The view limits the step itself, so a press at 295 ends at 300 and not at 305. After that
      // the button is disabled.
      onClick: () => view.stepZoom(1),
    },
    {
      id: 'zoom-out',
      label: 'Zoom out',
      testId: 'image-edit-zoom-out',
      content: <ZoomOut size={ICON} aria-hidden />,
      disabled: isBusy || isLocked || zoom <= MIN_ZOOM_PERCENT,
      repeatOnHold: true,
      onClick: () => view.stepZoom(-1),
    },
    {
      id: 'undo',
      label: 'Undo',
      testId: 'image-edit-undo',
      content: <Undo2 size={ICON} aria-hidden />,
      disabled: isBusy,
      onClick: () => undo(editor),
    },
    {
      id: 'redo',
      label: 'Redo',
      testId: 'image-edit-redo',
      content: <Redo2 size={ICON} aria-hidden />,
      disabled: isBusy,
      onClick: () => redo(editor),
    },
    {
      id: 'copy',
      label: copying.isCopied ? 'Copied' : 'Copy',
      testId: 'image-edit-copy',
      content: copying.isCopied ? (
        <Check size={ICON} aria-hidden />
      ) : (
        <Copy size={ICON} aria-hidden />
      ),
      disabled: isBusy,
      onClick: copying.copy,
    },
  ];
  return (
    <RailPlace side="right">
      <ToolRail ariaLabel="Image view controls" items={items} tooltipPlacement="left" />
    </RailPlace>
  );
}

const COPY_NOTICE_MS = 1400;

/**
 * Keeps the notice apart from the copying: a successful copy raises a counter, and the effect that
 * watches it shows the notice and takes it away again.
 */
function useCopying() {
  const editor = useEditor();
  /** Counts the copies, so that each one shows the notice again. */
  const [copies, setCopies] = useState(0);
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    // Nothing has been copied at the first render, so no notice appears.
    if (copies === 0) return;
    setCopied(true);
    const timer = setTimeout(() => setCopied(false), COPY_NOTICE_MS);
    // A further copy cancels the running timer. With copies at 0 and 1000 ms, the notice stays
    // until 2400 ms instead of vanishing at 1400.
    return () => clearTimeout(timer);
  }, [copies]);
  return {
    isCopied,
    async copy() {
      // A copy that didn't succeed leaves the button as it was, and nothing is spoken.
      if (!(await copyEditedImage(editor))) return;
      // The function form counts from the current value, which may have changed during the wait
      // for the copy.
      setCopies((count) => count + 1);
      speak('Image copied to clipboard.');
    },
  };
}
