import {
  type ComponentProps,
  Fragment,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { isBystander } from './key-target.ts';
import styles from './menu-button.module.css';
import { findNextRow } from './next-row.ts';
import popupStyles from './popup.module.css';
import type { ScrambleSpeed } from './scramble.ts';
import { ScrambleText } from './scramble-text.tsx';
import { togglePopover } from './toggle-popover.ts';

interface MenuButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'content'> {
  testId: string;
  label: string;
  face: ReactNode;
  align?: 'left' | 'right' | 'beside';
  width: number;
  popup?: 'menu' | 'listbox' | 'dialog';
  onOpenChange?(isOpen: boolean): void;
  /** The menu's content, rendered while it is open. `close` closes the menu. */
  children: (close: () => void) => ReactNode;
}

/** A button that opens a menu below it. A press elsewhere or Escape closes the menu. */
export function MenuButton({
  testId,
  label,
  face,
  align = 'left',
  width,
  popup = 'dialog',
  className = '',
  onOpenChange,
  children,
  ...rest
}: MenuButtonProps) {
  const id = useId();
  const anchor = `--menu-${id.replace(/\W/g, '')}`;
  const menu = useRef<HTMLDivElement>(null);
  /** Counts the openings, so that a menu that is closed and opened again at once starts anew. */
  const [opening, setOpening] = useState(0);
  useLayoutEffect(() => {
    const isByKeys = menu.current!.hasAttribute('data-by-keys');
    const isTaken = menu.current!.contains(document.activeElement);
    if (opening > 0 && isByKeys && !isTaken) entriesOf(menu.current!)[0]?.focus();
  }, [opening]);
  const isOpen = opening > 0;
  useEffect(() => {
    const element = menu.current!;
    // React passes on no events of elements that it removes.
    element.addEventListener('focusout', stayInList);
    return () => element.removeEventListener('focusout', stayInList);
  }, []);
  return (
    <>
      <button
        type="button"
        onClick={(event) => {
          menu.current!.toggleAttribute('data-by-keys', event.detail === 0);
          togglePopover(event, menu.current!, (isNowOpen) => {
            if (isNowOpen) setOpening((now) => now + 1);
          });
        }}
        onKeyDown={(event) => {
          // Inside another menu, this key goes to the next entry.
          if (event.key !== 'ArrowDown' || align === 'beside') return;
          event.preventDefault();
          if (menu.current!.matches(':popover-open')) entriesOf(menu.current!)[0]?.focus();
          else event.currentTarget.click();
        }}
        className={`${styles.button} ${className}`}
        style={{ anchorName: anchor }}
        aria-label={typeof face === 'string' ? `${label}: ${face}` : label}
        aria-expanded={isOpen}
        aria-haspopup={popup}
        title={label}
        // biome-ignore lint/a11y/useValidAriaValues: without it the title is read out after the name.
        aria-description=""
        {...rest}
        data-testid={testId}
        popoverTarget={id}
      >
        {face}
      </button>
      {/* biome-ignore lint/a11y: each of its roles may be named and take keys. */}
      <div
        ref={menu}
        id={id}
        popover="auto"
        tabIndex={-1}
        className={`${popupStyles.popup} ${styles.menu}`}
        style={{ positionAnchor: anchor, width }}
        data-align={align}
        data-testid={`${testId}-menu`}
        role={popup}
        aria-label={label}
        onBeforeToggle={({ target, currentTarget, newState }) => {
          if (target === currentTarget && newState === 'closed') returnToOuterMenu(currentTarget);
        }}
        onToggle={({ target, currentTarget, newState }) => {
          // React also passes on the events of menus inside this one.
          if (target !== currentTarget) return;
          setOpening((now) => (newState === 'open' ? Math.max(now, 1) : 0));
          onOpenChange?.(newState === 'open');
        }}
        onKeyDown={moveFocus}
        onPointerMove={followPointer}
      >
        {isOpen && <Fragment key={opening}>{children(() => menu.current?.hidePopover())}</Fragment>}
      </div>
    </>
  );
}

/** Keeps the focus in the menu when the entry that has it is removed. */
function stayInList({ target, currentTarget, relatedTarget }: FocusEvent) {
  if (relatedTarget) return;
  const nextRow = findNextRow(target as Element, entriesOf(currentTarget as HTMLElement)[0]);
  queueMicrotask(() => {
    if (document.activeElement === document.body) nextRow()?.focus();
  });
}

/** The browser itself gives back the focus only when the outermost menu closes. */
function returnToOuterMenu(menu: HTMLElement) {
  const opener = menu.previousElementSibling;
  const isInside = opener instanceof HTMLElement && opener.closest('[popover]') !== null;
  if (isInside && menu.contains(document.activeElement)) opener.focus();
}

const entriesOf = (menu: HTMLElement) => [
  ...menu.querySelectorAll<HTMLElement>('button:enabled:not([aria-pressed], [data-beside-entry])'),
];

/**
 * Moves the focus by the arrow keys, also into a menu inside this one and back. Keys in a menu don't reach
 * the canvas.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  event.stopPropagation();
  const { key, target, currentTarget: menu } = event;
  menu.toggleAttribute('data-by-keys', true);
  if (target instanceof HTMLInputElement) return;
  const entries = entriesOf(menu);
  const now = entries.indexOf(target as HTMLElement);
  const focus = (next: number) => entries.at(next % entries.length)?.focus();
  if (key === 'ArrowDown') focus(now + 1);
  else if (key === 'ArrowUp') focus(Math.max(now, 0) - 1);
  else if (key === 'Home') focus(0);
  else if (key === 'End') focus(-1);
  else if (key === 'ArrowRight' && entries[now]?.ariaHasPopup) entries[now].click();
  else if (key === 'ArrowLeft' && menu.dataset.align === 'beside') menu.hidePopover();
  // The browser moves the focus after this.
  else if (key === 'Tab') return void setTimeout(() => closeWhenLeft(menu));
  else return;
  event.preventDefault();
}

/** The menu marks the row under the pointer again, once that moves. Under a resting one the rows may scroll. */
function followPointer({ movementX, movementY, currentTarget }: PointerEvent<HTMLElement>) {
  if (movementX || movementY) currentTarget.removeAttribute('data-by-keys');
}

/** An open menu would cover the control that Tab has led to. */
function closeWhenLeft(menu: HTMLElement) {
  const { activeElement } = document;
  const isNear = activeElement === menu.previousElementSibling || isBystander(activeElement);
  if (!isNear && !menu.contains(activeElement)) menu.hidePopover();
}

/** A menu that another button opens: the first entry takes the focus, and the arrow keys move it. */
export const PopupMenu = ({ className, ...rest }: ComponentProps<'div'>) => (
  <div
    popover="auto"
    role="menu"
    className={`${popupStyles.popup} ${className}`}
    onBeforeToggle={({ newState, currentTarget }) => {
      if (newState !== 'open') return;
      const [first] = entriesOf(currentTarget);
      const isByKeys = document.activeElement?.matches(':focus-visible') ?? false;
      currentTarget.toggleAttribute('data-by-keys', isByKeys);
      // The browser then focuses it together with the opening, before the next key.
      for (const entry of entriesOf(currentTarget)) entry.autofocus = entry === first;
    }}
    onKeyDown={moveFocus}
    onPointerMove={followPointer}
    {...rest}
  />
);

interface MenuItemProps extends ComponentProps<'button'> {
  testId: string;
  icon?: ReactNode;
  /** Shown at the right end, such as a shortcut. */
  note?: ReactNode;
  /** Animates the text when the pointer enters. */
  scramble?: ScrambleSpeed;
}

export function MenuItem({ testId, icon, note, scramble, children, ...rest }: MenuItemProps) {
  const [isHovered, setHovered] = useState(false);
  const isScrambled = scramble && typeof children === 'string';
  return (
    <button
      type="button"
      {...rest}
      className={`${styles.item} ${rest.className ?? ''}`}
      data-testid={testId}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      {icon}
      <span className={styles.words}>
        {isScrambled ? (
          <ScrambleText text={children} hovered={isHovered && !rest.disabled} speed={scramble} />
        ) : (
          children
        )}
      </span>
      {note && <span className={styles.note}>{note}</span>}
    </button>
  );
}

export const MenuDivider = () => <hr className={styles.divider} aria-hidden />;
