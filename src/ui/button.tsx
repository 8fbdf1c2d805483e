/*
 * Renders a button with a look, a size and an optional icon, and hands the remaining props to the
 * element.
 */
import type { ComponentProps, ReactNode } from 'react';
import styles from './button.module.css';
import { useKeptFocus } from './kept-focus.ts';

interface ButtonProps extends ComponentProps<'button'> {
  testId: string;
  look?: 'plain' | 'primary' | 'quiet' | 'danger';
  size?: 'normal' | 'large';
  icon?: ReactNode;
}

export function Button({
  testId,
  look = 'plain',
  size = 'normal',
  icon,
  className = '',
  children,
  ...rest
}: ButtonProps) {
  const classes = [styles.button, styles[look], styles[size], className].filter(Boolean).join(' ');
  // The order of the spreads matters: `rest` can replace the type, and the props from
  // `useKeptFocus` replace those in `rest`.
  return (
    <button
      type="button"
      data-testid={testId}
      data-look={look}
      className={classes}
      {...rest}
      {...useKeptFocus(rest)}
    >
      {icon}
      {children}
    </button>
  );
}
