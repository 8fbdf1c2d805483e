import type { ComponentProps } from 'react';
import styles from './icon-button.module.css';
import { useKeptFocus } from './kept-focus.ts';

interface IconProps {
  testId: string;
  /** The button's name for screen readers. */
  label: string;
  title?: string;
  className?: string;
  isOverPicture?: boolean;
}

const propsOf = ({ testId, label, title, className = '', isOverPicture }: IconProps) => ({
  className: `${styles.button} ${isOverPicture ? styles.overPicture : ''} ${className}`,
  'aria-label': label,
  title,
  // Screen readers would read a title that only repeats words of the name.
  'aria-description': title && label.toLowerCase().includes(title.toLowerCase()) ? '' : undefined,
  'data-testid': testId,
});

export const IconButton = ({
  testId,
  label,
  title,
  className,
  isOverPicture,
  ...rest
}: ComponentProps<'button'> & IconProps) => (
  <button
    type="button"
    {...propsOf({ testId, label, title, className, isOverPicture })}
    {...rest}
    {...useKeptFocus(rest)}
  />
);

/** A link with only an icon, which opens a page in the browser. */
export const IconLink = ({
  testId,
  label,
  title,
  className,
  ...rest
}: ComponentProps<'a'> & Omit<IconProps, 'isOverPicture'>) => (
  <a target="_blank" rel="noreferrer" {...propsOf({ testId, label, title, className })} {...rest} />
);
