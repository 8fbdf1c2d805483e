/*
 * Shows two panes with the picture before and after upscaling, placed by one shared offset and
 * scale. Until the current picture has a recorded original, both panes show the same unscaled
 * picture. Pointing at or focusing either pane sets a single point, from which the magnified place
 * for both is worked out. Without a point, they follow the pan and zoom of the editor's view.
 */
import { type PointerEvent, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { clamp } from '../../../shared/clamp.ts';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import { normalizeEditImageUrl } from '../model/edit-image.ts';
import type { Point } from '../view-layout.ts';
import { aiStateOf, useAi } from './ai-state.ts';
import { type ComparedView, MAGNIFICATION, magnify } from './magnify.ts';
import { useToolInput } from './tool-input.ts';
import styles from './upscale-comparison.module.css';

/**
 * The width in pixels left between the panes. It is taken off before halving: a content width of
 * 801 gives two panes of 400.
 */
const DIVIDER = 1;
/**
 * Keyboard focus has no pointer position, so it magnifies around the middle of the pane.
 */
const MIDDLE: Point = { x: 0.5, y: 0.5 };

/** The picture before and after upscaling, side by side. Both halves move and magnify together. */
export function UpscaleComparison() {
  const ai = aiStateOf(useEditor());
  const imageUrl = useEdit((edit) => edit.imageUrl);
  // The map is keyed by the address of the upscaled picture, so there is an entry only while the
  // current picture is such a result. That also decides whether the second pane is labelled as
  // upscaled.
  const original = useAi(({ originals }) => originals.get(imageUrl));
  const preview = useAi(({ upscalePreview }) => upscalePreview);
  useToolInput({
    tool: 'upscale',
    isNeeded: !original,
    onChange: (upscalePreview) => ai.setState({ upscalePreview }),
    failure: 'Could not prepare the upscale comparison.',
  });
  const [point, setPoint] = useState<Point>();
  const view = useComparedView();
  const place = point ? magnify(view, point) : { offset: view.pan, scale: view.zoom };
  // The recorded original comes first, then the prepared input of the tool, and until that is
  // ready the current picture itself.
  const before = original ?? preview?.url ?? normalizeEditImageUrl(imageUrl);
  const panes = [
    { id: 'original', label: 'Original', url: before },
    {
      id: 'upscaled',
      label: original ? 'Crisp upscale' : 'Original',
      url: original ? imageUrl : before,
    },
  ];
  return (
    <div className={styles.comparison} data-testid="image-edit-upscale-comparison">
      {panes.map(({ id, label, url }) => (
        <div
          key={id}
          role="img"
          className={styles.pane}
          aria-label={`${label}. Hover or focus to inspect at 2 times magnification.`}
          data-testid={`image-edit-upscale-${id}`}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the focus magnifies it.
          tabIndex={0}
          onPointerMove={(event) => setPoint(pointIn(event))}
          onPointerLeave={() => setPoint(undefined)}
          onFocus={() => setPoint(MIDDLE)}
          onBlur={() => setPoint(undefined)}
        >
          <img
            src={url}
            alt=""
            crossOrigin="anonymous"
            draggable={false}
            data-testid={`image-edit-upscale-${id}-image`}
            style={{
              ...view.frame,
              transform: `translate(${place.offset.x}px, ${place.offset.y}px) scale(${place.scale})`,
            }}
          />
          {point && (
            <span
              className={`${styles.mark} ${styles.magnification}`}
              data-testid={`image-edit-upscale-${id}-magnification`}
            >
              {MAGNIFICATION}×
            </span>
          )}
          <span className={`${styles.mark} ${styles.label}`}>{label}</span>
        </div>
      ))}
    </div>
  );
}

function useComparedView(): ComparedView {
  // The selector builds a new object each time. The shallow comparison keeps that from counting as
  // a change when the three fields are the same.
  const { zoomLayout, zoomPercent, pan } = useView(
    useShallow(({ zoomLayout, zoomPercent, pan }) => ({ zoomLayout, zoomPercent, pan })),
  );
  const { imageWidth, imageHeight, contentWidth, contentHeight } = zoomLayout;
  const zoom = zoomPercent / 100;
  // The frame is given without the zoom because the transform applies it again as a scale. An
  // image 1200 wide at 150% gives a frame of 800, which is drawn 1200 wide normally and 2400 wide
  // when magnified.
  return {
    frame: { width: imageWidth / zoom, height: imageHeight / zoom },
    pane: { width: (contentWidth - DIVIDER) / 2, height: contentHeight },
    pan,
    zoom,
  };
}

/**
 * Turns window coordinates into a share of the pane. With a left edge at 100 and a width of 400, a
 * pointer at 340 gives 0.6. Clamping keeps positions slightly outside the pane within 0 to 1, the
 * range that `magnify` expects.
 */
function pointIn({ currentTarget, clientX, clientY }: PointerEvent): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { x: clamp((clientX - left) / width, 0, 1), y: clamp((clientY - top) / height, 0, 1) };
}
