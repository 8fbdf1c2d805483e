import { type ComponentProps, type ReactNode, useId, useRef, useState } from 'react';
import styles from './menu-button.module.css';

interface MenuButtonProps extends Omit<ComponentProps<'button'>, 'children' | 'content'> {
  testId: string;
  label: string;
  face: ReactNode;
  align?: 'left' | 'right';
  width: number;
  /** Rendered while the menu is open; `close` puts it away. */
  children: (close: () => void) => ReactNode;
}

/** A button with a menu below it, which a press elsewhere or Escape puts away. */
export function MenuButton({
  testId,
  label,
  face,
  align = 'left',
  width,
  className = '',
  children,
  ...rest
}: MenuButtonProps) {
  const id = useId();
  const anchor = `--menu-${id.replace(/\W/g, '')}`;
  const menu = useRef<HTMLDivElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        {...rest}
        className={`${styles.button} ${className}`}
        style={{ anchorName: anchor }}
        aria-label={label}
        aria-expanded={isOpen}
        title={label}
        data-testid={testId}
        popoverTarget={id}
      >
        {face}
      </button>
      <div
        ref={menu}
        id={id}
        popover="auto"
        className={styles.menu}
        style={{ positionAnchor: anchor, width }}
        data-align={align}
        data-testid={`${testId}-menu`}
        onToggle={(event) => setOpen(event.newState === 'open')}
      >
        {isOpen && children(() => menu.current?.hidePopover())}
      </div>
    </>
  );
}

interface MenuItemProps extends ComponentProps<'button'> {
  testId: string;
  icon?: ReactNode;
  /** At the right end, such as a shortcut or a state. */
  note?: ReactNode;
}

export const MenuItem = ({ testId, icon, note, children, className, ...rest }: MenuItemProps) => (
  <button
    type="button"
    {...rest}
    className={`${styles.item} ${className ?? ''}`}
    data-testid={testId}
  >
    {icon}
    <span className={styles.words}>{children}</span>
    {note && <span className={styles.note}>{note}</span>}
  </button>
);

export const MenuDivider = () => <hr className={styles.divider} aria-hidden />;
