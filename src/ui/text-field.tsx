/*
 * Renders a labelled input that reports its text instead of the event. The remaining props are
 * spread last, so a `className` passed in replaces the field's own.
 */
import type { ComponentProps, ReactNode } from 'react';
import styles from './text-field.module.css';

interface TextFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  id: string;
  label: ReactNode;
  testId: string;
  onChange(text: string): void;
}

export function TextField({ id, label, testId, onChange, ...rest }: TextFieldProps) {
  return (
    <label className={styles.field} htmlFor={id}>
      {label}
      <input
        id={id}
        data-testid={testId}
        className={styles.input}
        onChange={(event) => onChange(event.target.value)}
        {...rest}
      />
    </label>
  );
}
