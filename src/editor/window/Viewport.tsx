/*
 * Shows the picture at its laid-out size and stacks the parts of the chosen tool around it. The
 * layers inside the picture space are drawn with every tool, while an overlay or a replacement
 * lies above that space within the same rounded frame. Grips come after the frame, so its edge
 * doesn't cut them off. The gesture handlers sit on the section around all of these, so they also
 * receive events that begin on a tool's parts.
 */
import { useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { clamp } from '../../../shared/clamp.ts';
import { useEdit, useView } from '../editor-context.tsx';
import { PictureSpace } from '../PictureSpace.tsx';
import { SourceImage } from './SourceImage.tsx';
import styles from './stage.module.css';
import { EDITOR_TOOLS, PICTURE_LAYERS } from './tools.tsx';
import { useViewGestures } from './use-view-gestures.ts';

/** The visible part of the picture, with the layers and handles of the chosen tool. */
export function Viewport() {
  // The gestures measure pointer places against this element and attach their wheel listener to
  // it.
  const viewport = useRef<HTMLElement>(null);
  const gestures = useViewGestures(viewport);
  // Undefined when no tool matches, which is why the tool's parts are read with optional chaining
  // below.
  const tool = useEdit(({ activeTool }) => EDITOR_TOOLS.find(({ id }) => id === activeTool));
  // The selector builds a new object at every call, so the fields are compared one by one.
  // Otherwise every change of the view would count as a new result. The radius is a share of the
  // shorter side: 0.1 in a view of 400 by 300 gives 30 pixels, and 0.5 rounds the short ends
  // completely.
  const { width, height, canBeMoved, radius } = useView(
    useShallow(({ zoomLayout, cropPreview }) => ({
      width: zoomLayout.contentWidth,
      height: zoomLayout.contentHeight,
      canBeMoved: zoomLayout.maxPanX > 0 || zoomLayout.maxPanY > 0,
      radius: clamp(cropPreview?.cornerRadius ?? 0, 0, 0.5),
    })),
  );
  const isLoaded = useView(({ source }) => source !== undefined);
  return (
    <div
      className={styles.adaptive}
      data-testid="image-edit-adaptive-viewport"
      data-empty={!isLoaded || undefined}
      style={{ width, height }}
    >
      <section
        ref={viewport}
        className={styles.viewport}
        // Screen readers then leave the arrow keys to the picture.
        role="application"
        aria-label="Image viewport. Drag or use arrow keys to pan, pinch or scroll to zoom, or double click to reset the view."
        aria-keyshortcuts="ArrowLeft ArrowRight ArrowUp ArrowDown"
        data-testid="image-edit-canvas"
        data-movable={canBeMoved || undefined}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes the arrow keys.
        tabIndex={0}
        {...gestures}
      >
        <div
          className={styles.cutOff}
          style={{
            borderRadius: radius * Math.min(width, height),
            overflow: tool?.id === 'outpaint' ? 'visible' : undefined,
          }}
        >
          <PictureSpace
            testIds={['image-edit-image-surface', 'image-edit-transformed-content']}
            isHidden={tool?.Instead !== undefined}
          >
            <div className={styles.seeThrough} />
            <SourceImage />
            {PICTURE_LAYERS.map((Layer, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
              <Layer key={index} />
            ))}
          </PictureSpace>
          {tool?.Overlay && <tool.Overlay />}
          {tool?.Instead && <tool.Instead />}
        </div>
        {tool?.Grips && <tool.Grips />}
      </section>
    </div>
  );
}
