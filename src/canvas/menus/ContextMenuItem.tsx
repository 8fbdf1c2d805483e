import { ChevronRight, type LucideIcon } from 'lucide-react';
import { type PointerEvent, useState } from 'react';
import { useReason } from '../../ui/pointer-hint.tsx';
import type { ScrambleSpeed } from '../../ui/scramble.ts';
import { ScrambleText } from '../../ui/scramble-text.tsx';
import { playHoverSound } from '../../ui/sounds/use-sounds.ts';
import type { describeShortcut } from '../actions/shortcuts.ts';
import { isLedByKeys } from '../focus/card-focus.ts';
import styles from './menu.module.css';

interface ContextMenuItemProps {
  label: string;
  count?: string;
  details?: string;
  icon: LucideIcon;
  shortcut?: ReturnType<typeof describeShortcut>;
  isDangerous?: boolean;
  isDisabled?: boolean;
  disabledReason?: string;
  /** The id of the submenu that the entry opens, and whether it is open. */
  submenu?: { id: string; isOpen: boolean };
  speed?: ScrambleSpeed;
  onClick?(): void;
  onEnter?(item: HTMLElement): void;
  onLeave?(): void;
}

const slug = (label: string) =>
  label
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

/**
 * A menu entry. It gets the focus when the pointer enters it, so that pointer and keyboard highlight the
 * same entry.
 */
export function ContextMenuItem(props: ContextMenuItemProps) {
  const { label, count, icon: Icon, shortcut, isDangerous, isDisabled, submenu } = props;
  const [isActive, setActive] = useState(false);
  const { handlers, hint } = useReason(isDisabled ? props.disabledReason : undefined);

  const enter = (event: PointerEvent<HTMLElement>) => {
    if (isDisabled || event.currentTarget === document.activeElement) return;
    // A menu that was opened by keys may appear under a resting pointer, which has chosen nothing.
    if (isLedByKeys() && !event.movementX && !event.movementY) return;
    event.currentTarget.focus({ preventScroll: true });
    // No sound for the entry that appears under a resting pointer.
    if (event.currentTarget.closest('[data-pointer-moved]')) playHoverSound();
    props.onEnter?.(event.currentTarget);
  };
  const leave = (event: PointerEvent<HTMLElement>) => {
    // Lifting a finger or a pen also counts as leaving, and the submenu has to stay open.
    if (event.pointerType !== 'mouse') return;
    event.currentTarget.closest<HTMLElement>('[role="menu"]')?.focus({ preventScroll: true });
    props.onLeave?.();
  };

  return (
    <button
      type="button"
      role="menuitem"
      id={submenu?.id}
      tabIndex={-1}
      className={styles.item}
      data-testid={`context-menu-item-${slug(label)}`}
      data-danger={isDangerous || undefined}
      title={isDisabled ? undefined : props.details}
      aria-keyshortcuts={shortcut?.keys}
      aria-disabled={isDisabled || undefined}
      aria-description={isDisabled ? props.disabledReason : undefined}
      aria-haspopup={submenu && 'menu'}
      aria-expanded={submenu?.isOpen}
      aria-controls={submenu?.isOpen ? `${submenu.id}-menu` : undefined}
      onClick={isDisabled ? undefined : props.onClick}
      onFocus={() => setActive(true)}
      onBlur={() => setActive(false)}
      onPointerEnter={enter}
      onPointerMove={isLedByKeys() ? enter : undefined}
      onPointerLeave={isDisabled ? undefined : leave}
      {...handlers}
    >
      <Icon size={15} aria-hidden />
      <span className={styles.label}>
        <ScrambleText
          text={count ? `${label} ${count}` : label}
          hovered={isActive}
          speed={props.speed}
        />
      </span>
      {shortcut && (
        <kbd aria-hidden>
          {shortcut.names.map((name) => (
            <span key={name}>{name}</span>
          ))}
        </kbd>
      )}
      {submenu && <ChevronRight size={14} aria-hidden />}
      {hint}
    </button>
  );
}
