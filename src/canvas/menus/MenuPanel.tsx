/*
 * Renders a menu's box and finds its place in two passes. The first render puts it at the top left
 * corner with only a least width; a layout effect then measures it and stores what `place`
 * answers, before the browser paints. A second layout effect waits for that placement and moves
 * the focus inside.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import type { Size } from '../../document/places/viewport.ts';
import { isLedByKeys } from '../focus/card-focus.ts';
import styles from './menu.module.css';
import type { Placement } from './place-menu.ts';
import { entriesOf } from './use-menu-keys.ts';

interface MenuPanelProps {
  id?: string;
  label: string;
  /** The least width. Larger letters, which the browser may be set to, get more. */
  width: number;
  testId?: string;
  isFlyout?: boolean;
  /** Gets the keyboard focus as soon as it opens. */
  takesFocus?: boolean;
  place(menu: Size, window: Size): Placement;
  onPointerEnter?(): void;
  onPointerLeave?(): void;
  children: ReactNode;
}

/** The panel of a menu or submenu, kept inside the window. */
export function MenuPanel(props: MenuPanelProps) {
  const { id, label, width, testId, isFlyout, takesFocus, place, children } = props;
  const panel = useRef<HTMLDivElement>(null);
  const [placement, setPlacement] = useState<Placement & { width: number }>();

  // Runs again for each new `place`, so a caller that makes the function anew at every render has
  // the panel measured every time.
  useLayoutEffect(() => {
    const update = () => {
      const { offsetWidth = 0, offsetHeight = 0, scrollHeight = 0 } = panel.current ?? {};
      // `scrollHeight` is the larger one when the content is cut off, so `place` gets the height
      // that the entries need.
      const size = { width: offsetWidth, height: Math.max(offsetHeight, scrollHeight) };
      const { left, top, origin } = place(size, { width: innerWidth, height: innerHeight });
      setPlacement({ left, top, origin, width: offsetWidth });
    };
    update();
    window.addEventListener('resize', update);
    return () => window.removeEventListener('resize', update);
  }, [place]);

  // Stays true from the first placement on, so a resize doesn't run the focus effect again and
  // pull the focus off an entry.
  const isPlaced = placement !== undefined;
  useLayoutEffect(() => {
    const menu = panel.current;
    if (!isPlaced || !takesFocus || !menu) return;
    // The panel itself takes the focus first, so that `useMenuKeys` finds this menu even when no
    // entry is focused.
    menu.focus({ preventScroll: true });
    if (isLedByKeys()) entriesOf(menu)[0]?.focus({ preventScroll: true });
  }, [isPlaced, takesFocus]);

  return (
    <div
      ref={panel}
      id={id}
      role="menu"
      tabIndex={-1}
      data-owns-keys
      aria-label={label}
      className={styles.panel}
      style={{
        minWidth: width,
        // Fixed once it is known, since the labels change their letters under the pointer.
        width: placement?.width,
        left: placement?.left ?? 0,
        top: placement?.top ?? 0,
      }}
      data-testid={testId}
      data-origin={placement?.origin}
      data-context-menu-flyout={isFlyout || undefined}
      onPointerMove={({ currentTarget, movementX, movementY }) => {
        // Events without movement leave no mark, so a menu under a resting pointer doesn't count
        // as moved over.
        if (movementX || movementY) currentTarget.dataset.pointerMoved = '';
      }}
      onPointerEnter={props.onPointerEnter}
      onPointerLeave={({ pointerType }) => pointerType === 'mouse' && props.onPointerLeave?.()}
    >
      {children}
    </div>
  );
}
