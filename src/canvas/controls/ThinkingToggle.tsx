/*
 * Turns a two-state toggle into a thinking level: only 'high' counts as on, so an unset level
 * looks low, and a press reports either 'high' or 'low'.
 */
import { Brain } from 'lucide-react';
import type { ModelSettings } from '../../../shared/generation-settings.ts';
import { Toggle } from './Toggle.tsx';

type Level = ModelSettings['thinkingLevel'];

export const ThinkingToggle = (props: { level: Level; onChange(level: Level): void }) => (
  <Toggle
    testId="node-thinking-toggle"
    label="Toggle high thinking level"
    title={props.level === 'high' ? 'High thinking level' : 'Low thinking level'}
    isOn={props.level === 'high'}
    onChange={(isHigh) => props.onChange(isHigh ? 'high' : 'low')}
  >
    <Brain size={15} />
  </Toggle>
);
