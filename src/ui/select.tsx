import styles from './select.module.css';

interface SelectProps {
  label: string;
  testId: string;
  value: string;
  options: readonly (readonly [value: string, label: string])[];
  onChange(value: string): void;
}

/** A choice from a list. It is the browser's own element, which works with the keyboard by itself. */
export const Select = ({ label, testId, value, options, onChange }: SelectProps) => (
  <select
    className={styles.select}
    aria-label={label}
    value={value}
    data-testid={testId}
    onChange={({ currentTarget }) => onChange(currentTarget.value)}
  >
    {options.map(([id, name]) => (
      <option key={id} value={id}>
        {name}
      </option>
    ))}
  </select>
);
