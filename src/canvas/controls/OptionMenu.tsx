/*
 * Shows a button whose menu lists options as radio items and reports the one that is pressed. The
 * caller owns the value: it passes `current` and `face` in and hears of a press through
 * `onChoose`. Each option also serves as React key, as the end of its test id and, through
 * `String`, as its default label, so a list must not hold the same option twice.
 */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import styles from './option-menu.module.css';

interface OptionMenuProps<Option extends string | number> {
  testId: string;
  heading: string;
  /** The button's tooltip, where the heading is not enough. */
  title?: string;
  face: string;
  options: readonly Option[];
  /**
   * When undefined, no item is checked and none takes the focus on opening.
   */
  current: Option | undefined;
  labelOf?: (option: Option) => string;
  iconOf?: (option: Option) => ReactNode;
  onChoose(option: Option): void;
}

/** Longer lists have two columns. */
const MOST_IN_A_COLUMN = 8;

/** A button that shows the chosen value and opens a menu with the others. */
export function OptionMenu<Option extends string | number>({
  testId,
  heading,
  title = heading,
  face,
  options,
  current,
  labelOf = String,
  iconOf,
  onChoose,
}: OptionMenuProps<Option>) {
  // Eight options still share one column at width 160; the ninth brings the second column and
  // width 236.
  const isWide = options.length > MOST_IN_A_COLUMN;
  return (
    <MenuButton
      testId={testId}
      label={title}
      face={face}
      width={isWide ? 236 : 160}
      popup="menu"
      className={styles.button}
    >
      {(close) => (
        <>
          <div className={styles.heading}>{heading}</div>
          <div className={styles.options} data-wide={isWide || undefined}>
            {options.map((option) => (
              <MenuItem
                key={option}
                testId={`${testId}-${option}`}
                role="menuitemradio"
                aria-checked={option === current}
                icon={iconOf?.(option)}
                ref={option === current ? focusOnMount : undefined}
                note={option === current && <Check size={14} />}
                onClick={() => {
                  onChoose(option);
                  close();
                }}
              >
                {labelOf(option)}
              </MenuItem>
            ))}
          </div>
        </>
      )}
    </MenuButton>
  );
}

/**
 * Works as a ref callback. React passes null on unmount, which `?.` skips. As the function stays
 * the same between renders, an item that remains current isn't focused again.
 */
export const focusOnMount = (element: HTMLElement | null) => element?.focus();
