import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import styles from './option-menu.module.css';

interface OptionMenuProps<Option extends string | number> {
  testId: string;
  heading: string;
  /** What the button is for, where the heading doesn't say it all. */
  title?: string;
  face: string;
  options: readonly Option[];
  current: Option | undefined;
  labelOf?: (option: Option) => string;
  iconOf?: (option: Option) => ReactNode;
  onChoose(option: Option): void;
}

/** More than these stand in two columns. */
const MOST_IN_A_COLUMN = 8;

/** One value out of a few. */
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
                ref={option === current ? focusAtOnce : undefined}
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

export const focusAtOnce = (element: HTMLElement | null) => element?.focus();
