import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import styles from './menu-button.module.css';
import popupStyles from './popup.module.css';
import type { ScrambleSpeed } from './scramble.ts';
import { ScrambleText } from './scramble-text.tsx';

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
  const [isOpen, setOpen] = useState(false);
  const isByKeys = useRef(false);
  useLayoutEffect(() => {
    const isTaken = menu.current?.contains(document.activeElement);
    if (isOpen && isByKeys.current && !isTaken) entriesOf(menu.current!)[0]?.focus();
  }, [isOpen]);
  return (
    <>
      <button
        type="button"
        onClick={({ detail }) => {
          isByKeys.current = detail === 0;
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
        className={`${popupStyles.popup} ${styles.menu}`}
        style={{ positionAnchor: anchor, width }}
        data-align={align}
        data-testid={`${testId}-menu`}
        role={popup}
        aria-label={label}
        onToggle={({ target, currentTarget, newState }) => {
          // React also passes on the events of menus inside this one.
          if (target !== currentTarget) return;
          setOpen(newState === 'open');
          onOpenChange?.(newState === 'open');
        }}
        onKeyDown={moveFocus}
      >
        {isOpen && children(() => menu.current?.hidePopover())}
      </div>
    </>
  );
}

const entriesOf = (menu: HTMLElement) => [
  ...menu.querySelectorAll<HTMLElement>('button:enabled:not([aria-pressed], [data-beside-entry])'),
];

/** Moves the focus by the arrow keys. Keys in a menu don't reach the canvas. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  event.stopPropagation();
  // The Enter key that has opened the menu may still be held.
  if (event.repeat && event.key === 'Enter') event.preventDefault();
  const isDown = event.key === 'ArrowDown';
  if ((!isDown && event.key !== 'ArrowUp') || event.target instanceof HTMLInputElement) return;
  event.preventDefault();
  const entries = entriesOf(event.currentTarget);
  const now = entries.indexOf(document.activeElement as HTMLElement);
  const next = isDown ? now + 1 : Math.max(now, 0) - 1;
  entries.at(next % entries.length)?.focus();
}

/**
 * Handlers for a menu with a button of its own: the first entry takes the focus, and the arrow keys move
 * it.
 */
export const menuKeys: Pick<ComponentProps<'div'>, 'onToggle' | 'onKeyDown'> = {
  onToggle({ newState, currentTarget }) {
    if (newState !== 'open') return;
    currentTarget.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true });
  },
  onKeyDown: moveFocus,
};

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
