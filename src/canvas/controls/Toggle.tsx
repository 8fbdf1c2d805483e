/*
 * A button with a pressed state that the caller holds: a press reports the opposite of `isOn`, and
 * the look changes once the new value comes back in.
 */
import type { ReactNode } from 'react';
import { PromptInputButton } from '../../ui/prompt-input/prompt-input.tsx';

interface ToggleProps {
  testId: string;
  label: string;
  title?: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

export const Toggle = ({ testId, label, title = label, isOn, onChange, children }: ToggleProps) => (
  <PromptInputButton
    aria-label={label}
    title={title}
    aria-pressed={isOn}
    data-testid={testId}
    onClick={() => onChange(!isOn)}
  >
    {children}
  </PromptInputButton>
);
