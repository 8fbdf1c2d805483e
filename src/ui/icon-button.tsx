import type { ComponentProps } from 'react';
import styles from './icon-button.module.css';

interface IconProps {
  testId: string;
  /** The button's name for screen readers. */
  label: string;
  className?: string;
  isOverPicture?: boolean;
}

const propsOf = ({ testId, label, className = '', isOverPicture }: IconProps) => ({
  className: `${styles.button} ${isOverPicture ? styles.overPicture : ''} ${className}`,
  'aria-label': label,
  'data-testid': testId,
});

export const IconButton = ({
  testId,
  label,
  className,
  isOverPicture,
  ...rest
}: ComponentProps<'button'> & IconProps) => (
  <button type="button" {...propsOf({ testId, label, className, isOverPicture })} {...rest} />
);

/** A link with only an icon, which opens a page in the browser. */
export const IconLink = ({
  testId,
  label,
  className,
  ...rest
}: ComponentProps<'a'> & Omit<IconProps, 'isOverPicture'>) => (
  <a target="_blank" rel="noreferrer" {...propsOf({ testId, label, className })} {...rest} />
);
