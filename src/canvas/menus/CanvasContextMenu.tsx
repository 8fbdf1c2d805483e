/*
 * Draws the open context menu and, beside it, at most one submenu. CanvasContextMenu takes the
 * menu from the store and keeps it drawn while it leaves; Menu works out the entries and draws
 * them. Pointer and keys share one state for the open submenu: entering an entry opens it and
 * leaving closes it after a delay, while useMenuKeys opens and closes it at once. Choosing an
 * action, pressing outside or turning the wheel closes the whole menu through closeMenu.
 */
import { memo, useCallback, useEffect, useRef, useState } from 'react';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { type ScreenPoint, toScreen } from '../../document/places/points.ts';
import type { Size } from '../../document/places/viewport.ts';
import { canvas } from '../../document/store.ts';
import { isBystander } from '../../ui/key-target.ts';
import { playClickSound, stopHoverSound, useSounds } from '../../ui/sounds/use-sounds.ts';
import { useLingering } from '../../ui/use-lingering.ts';
import { describeShortcut } from '../actions/shortcuts.ts';
import { type ContextMenuState, closeMenu, useOpenMenu } from '../activity/menu-store.ts';
import { handleWheel } from '../gestures/wheel.ts';
import { middleOfView } from '../surface/surface-element.ts';
import { ContextMenuItem } from './ContextMenuItem.tsx';
import { MenuPanel } from './MenuPanel.tsx';
import styles from './menu.module.css';
import { actionContextOf, menuContentOf } from './menu-entries.ts';
import type { ActionEntry, Submenu } from './menu-entry.ts';
import { placeContextMenu, placeFlyout } from './place-menu.ts';
import { useMenuKeys } from './use-menu-keys.ts';

/** The menu of the canvas, of a node, of a selection or of a connector: one at a time. */
export function CanvasContextMenu() {
  useSounds();
  // The count is the key of Menu, so a new count starts with fresh entries and no open submenu,
  // even for a menu of the same kind.
  const { menu, count } = useOpenMenu();
  // While the menu leaves, it is still drawn though the store has let it go. Being inert, it takes
  // no presses and no focus then.
  const { shown, isLeaving } = useLingering(menu);
  if (!shown) return null;
  return (
    <div className={styles.menus} data-leaving={isLeaving || undefined} inert={isLeaving}>
      <Menu key={count} menu={shown} />
    </div>
  );
}

/** How long a submenu stays open after the pointer has left its entry, so that it can be reached. */
const FLYOUT_HIDE_MS = 200;

interface OpenSubmenu {
  /**
   * The entry that the submenu belongs to. The flyout is placed by it, and useMenuKeys gets it
   * back when the submenu closes.
   */
  opener: HTMLElement;
  submenu: Submenu;
  /** It was opened by keyboard. */
  takesFocus?: boolean;
}

/** The entries are worked out once. Rendering again while the menu closes must not change them. */
const Menu = memo(function Menu({ menu }: { menu: ContextMenuState }) {
  const [{ title, width, entries }] = useState(() => menuContentOf(menu));
  // Date.now is passed without being called, so React calls it once, at the first rendering. Every
  // action gets this time in its context.
  const [shownAt] = useState(Date.now);
  const [open, setOpen] = useState<OpenSubmenu>();
  // The timer that will close the submenu. It is in a ref because it has to outlast a rendering
  // and changing it draws nothing.
  const hide = useRef<ReturnType<typeof setTimeout>>(undefined);
  const place = useCallback(
    (size: Size, window: Size) => placeContextMenu(pointOf(menu), size, window),
    [menu],
  );

  const keepFlyout = () => clearTimeout(hide.current);
  const leaveFlyout = () => {
    // Both the entry and the flyout start this timer, and only one may be pending. If the pointer
    // leaves the entry and reaches the flyout after 150 ms, keepFlyout stops the timer; after 200
    // ms the submenu is gone.
    clearTimeout(hide.current);
    hide.current = setTimeout(() => setOpen(undefined), FLYOUT_HIDE_MS);
  };
  const openFlyout = (submenu: Submenu, opener: HTMLElement) => {
    // Coming from another entry with a submenu, the timer of that one still runs and would close
    // the new submenu.
    keepFlyout();
    setOpen({ submenu, opener });
  };

  useMenuKeys(
    useCallback(
      (opener) => {
        // Entries are found by the id of their element. ContextMenuItem sets one only for entries
        // with a submenu, so for others nothing opens.
        const submenu = entries.find(
          (entry) => entry !== 'separator' && 'entries' in entry && entry.id === opener.id,
        ) as Submenu | undefined;
        if (submenu) setOpen({ submenu, opener, takesFocus: true });
      },
      [entries],
    ),
    useCallback(() => {
      // The state changes with the next rendering, so "open" below is still the submenu that is
      // being closed, or undefined if there was none.
      setOpen(undefined);
      return open?.opener;
    }, [open]),
  );

  useEffect(() => {
    if (menu.kind === 'global') playClickSound();
    return () => {
      // A timer that is left over must not act on a menu that is gone.
      clearTimeout(hide.current);
      stopHoverSound();
    };
  }, [menu]);
  // The function returns its own cleanup, so it can be the effect itself. It listens once for as
  // long as the menu is mounted.
  useEffect(closeFromOutside, []);

  // An entry's own label and reason go before those of its action. An action is disabled only if
  // isAvailable returns false; one without that method can be chosen.
  const drawAction = (entry: ActionEntry, isInFlyout = false) => {
    const context = { ...actionContextOf(menu), shownAt };
    const { action, label = action.label, disabledReason } = entry;
    const { count, details, icon, isDangerous } = entry;
    return (
      <ContextMenuItem
        key={action.id}
        label={label}
        count={count}
        details={details}
        icon={icon}
        shortcut={describeShortcut(action)}
        isDangerous={isDangerous}
        isDisabled={action.isAvailable?.(context) === false}
        disabledReason={disabledReason ?? action.refusal?.()}
        speed={isInFlyout ? 'fast' : 'slow'}
        onClick={() => {
          // The menu closes first, so that a menu opened by the action isn't closed again. The
          // context was made while drawing and doesn't depend on the menu still being open.
          closeMenu();
          action.run(context);
        }}
      />
    );
  };

  return (
    <>
      <MenuPanel
        label={title ?? 'Canvas menu'}
        width={width}
        testId={`context-menu-${menu.kind}`}
        place={place}
        takesFocus
      >
        {title && <p className={styles.title}>{title}</p>}
        {entries.map((entry, index) => {
          // The separator is a plain string and has to be sorted out first, since "in" throws on a
          // string. What has no action after that is a submenu.
          if (entry === 'separator') return drawSeparator(index);
          if ('action' in entry) return drawAction(entry);
          return (
            <ContextMenuItem
              key={entry.id}
              label={entry.label}
              icon={entry.icon}
              submenu={{ id: entry.id, isOpen: open?.submenu === entry }}
              onEnter={(opener) => openFlyout(entry, opener)}
              onLeave={leaveFlyout}
            />
          );
        })}
      </MenuPanel>
      {open && (
        <ContextMenuFlyout {...open} onPointerEnter={keepFlyout} onPointerLeave={leaveFlyout}>
          {open.submenu.entries.map((entry, index) =>
            entry === 'separator' ? drawSeparator(index) : drawAction(entry, true),
          )}
        </ContextMenuFlyout>
      )}
    </>
  );
});

/** The index can be the key, since the entries of an open menu don't change. */
const drawSeparator = (index: number) => (
  <hr key={index} className={styles.separator} aria-hidden />
);

interface ContextMenuFlyoutProps extends OpenSubmenu {
  onPointerEnter(): void;
  onPointerLeave(): void;
  children: React.ReactNode;
}

/**
 * What is left in the rest goes to the panel as it is: the pointer handlers, the entries and
 * whether it takes the focus.
 */
function ContextMenuFlyout({ opener, submenu, ...rest }: ContextMenuFlyoutProps) {
  const place = useCallback(
    (size: Size, window: Size) => {
      const { top, height } = opener.getBoundingClientRect();
      // Sideways the flyout keeps to the edges of the whole menu, up and down to the middle of its
      // entry: a top of 120 and a height of 32 give 136.
      const menu = opener.closest('[role="menu"]')?.getBoundingClientRect();
      return placeFlyout(menu ?? { left: 0, right: 0 }, top + height / 2, size, window);
    },
    [opener],
  );
  // The id has to match the one that ContextMenuItem builds for aria-controls.
  return (
    <MenuPanel
      id={`${submenu.id}-menu`}
      label={submenu.panelLabel ?? submenu.label}
      width={submenu.width}
      place={place}
      isFlyout
      {...rest}
    />
  );
}

/** The menu's distance from its connector, in pixels, unless a line was dropped at a point. */
const CONNECTOR_DISTANCE = 28;

/**
 * A point that came with the menu decides. Without one, only the menu of a connector has a place
 * of its own; the others open in the middle of the view.
 */
function pointOf(menu: ContextMenuState): ScreenPoint {
  if (menu.point) return menu.point;
  if (menu.kind !== 'node-connector') return middleOfView();
  const { nodes, viewport } = canvas.getState();
  const node = canvas.getNode(menu.nodeIds[0] ?? '');
  // The node may have been removed in the meantime; the menu then goes to the upper left corner.
  if (!node) return { x: 0, y: 0 };
  const { left, right, top, bottom } = getNodeBox(node, indexNodes(nodes));
  // With edges at 100 and 300, the menu goes to 72 on the left or 328 on the right. These are
  // canvas coordinates, which toScreen converts afterwards.
  const x = menu.side === 'right' ? right + CONNECTOR_DISTANCE : left - CONNECTOR_DISTANCE;
  return toScreen({ x, y: (top + bottom) / 2 }, viewport);
}

/** Closes the menu on a press outside of it, and on the wheel, which moves the canvas at once. */
function closeFromOutside() {
  const listening = new AbortController();
  const { signal } = listening;
  // A submenu is drawn by the same MenuPanel and has the same role, so a press in it counts as
  // inside.
  const isInside = ({ target }: Event) =>
    target instanceof Element && target.closest('[role="menu"]') !== null;
  const onPress = (event: Event) => {
    if (!isInside(event) && !isBystander(event.target)) closeMenu();
  };
  const onWheel = (event: WheelEvent) => {
    if (isBystander(event.target)) return;
    const menu = (event.target as Element).closest('[role="menu"]');
    // A menu with more entries than fit scrolls by itself: 600 pixels of content in 400 do, 400 in
    // 400 don't. With Ctrl or Cmd the wheel is meant for the canvas even there.
    if (menu && menu.scrollHeight > menu.clientHeight && !event.ctrlKey && !event.metaKey) return;
    closeMenu();
    event.preventDefault();
    // The event ends here and goes straight to handleWheel, so that no listener further down
    // handles the same turn again.
    event.stopPropagation();
    handleWheel(event);
  };
  document.addEventListener('pointerdown', onPress, { capture: true, signal });
  // Browsers may treat wheel listeners on the document as passive, and preventDefault would then
  // do nothing. Capturing lets this run before the elements below can stop the event.
  document.addEventListener('wheel', onWheel, { capture: true, passive: false, signal });
  return () => listening.abort();
}
