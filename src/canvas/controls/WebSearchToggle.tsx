/*
 * Presets a `Toggle` for web search; the tooltip tells the present state, while the accessible
 * label stays the same.
 */
import { Globe } from 'lucide-react';
import { Toggle } from './Toggle.tsx';

interface WebSearchToggleProps {
  isOn: boolean;
  onChange(isOn: boolean): void;
}

export const WebSearchToggle = ({ isOn, onChange }: WebSearchToggleProps) => (
  <Toggle
    testId="node-web-search-toggle"
    label="Toggle web search"
    title={isOn ? 'Web search on' : 'Web search off'}
    isOn={isOn}
    onChange={onChange}
  >
    <Globe size={15} />
  </Toggle>
);
