/*
 * Measures the area for the picture and keeps the view informed of its size, from which the layout
 * is calculated. The rails and the picture read that layout from the view, not from here.
 */
import { useLayoutEffect, useRef } from 'react';
import { Spinner } from '../../ui/spinner.tsx';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { ToolChoice, ViewControls } from './Rails.tsx';
import styles from './stage.module.css';
import { Viewport } from './Viewport.tsx';

/** Shown until the picture has loaded. */
function Waiting() {
  const isLoaded = useView(({ source }) => source !== undefined);
  // A failed load ends the waiting too, or the spinner would turn forever.
  const hasFailed = useEdit(({ error }) => error !== '');
  if (isLoaded || hasFailed) return null;
  return (
    <div className={styles.waiting}>
      <Spinner size={20} />
    </div>
  );
}

/** The area of the whole window, with the picture in its middle. */
export function Stage() {
  const { view } = useEditor();
  const motion = useView((layout) => layout.motion);
  const stage = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the first visible frame already has the
  // measured size. The observer reports later changes until the stage is removed.
  useLayoutEffect(() => {
    const element = stage.current as HTMLDivElement;
    const measure = () =>
      view.setStage({ width: element.clientWidth, height: element.clientHeight });
    const observer = new ResizeObserver(measure);
    measure();
    observer.observe(element);
    return () => observer.disconnect();
  }, [view]);
  return (
    <div
      ref={stage}
      className={styles.stage}
      data-motion={motion}
      data-testid="image-edit-canvas-stage"
    >
      <ToolChoice />
      <Viewport />
      <Waiting />
      <ViewControls />
    </div>
  );
}
