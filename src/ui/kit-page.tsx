/*
 * Puts controls and news on a page by command from outside React: the functions assigned to
 * `window` at the end are its entry points. `show` renders one sample, which keeps the control's
 * value in its own state and prints it as JSON below. `showWindows` renders the news and windows
 * instead. Both draw into the same root, so each replaces what the other has shown.
 */
import './theme.css';
import type { ComponentType } from 'react';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { Alerts, showAlert, showNote } from './alerts.tsx';
import { ColorInput } from './colors/ColorInput.tsx';
import { ColorPicker } from './colors/ColorPicker.tsx';
import { ColorPickerPopover } from './colors/ColorPickerPopover.tsx';
import { Slider } from './sliders/Slider.tsx';
import { SliderComfortable } from './sliders/SliderComfortable.tsx';
import { SpokenNews, speak } from './spoken-news.tsx';
import { Window, WindowTitle } from './window.tsx';

/**
 * Pairs each control with the property through which it reports a new value, since these names
 * differ.
 */
const CONTROLS = {
  Slider: [Slider, 'onChange'],
  SliderComfortable: [SliderComfortable, 'onChange'],
  ColorPicker: [ColorPicker, 'onValueChange'],
  ColorPickerPopover: [ColorPickerPopover, 'onValueChange'],
  ColorInput: [ColorInput, 'onCommit'],
} as const;

interface SampleProps {
  name: keyof typeof CONTROLS;
  /** The control's first value. */
  value: unknown;
  scale?: number;
}

/** One control with its value. */
function Sample({ name, value, scale = 1, ...rest }: SampleProps) {
  // `value` counts only at mounting; after that the control's own reports change the state.
  const [now, setNow] = useState(value);
  const [Control, handler] = CONTROLS[name];
  const Any = Control as ComponentType<Record<string, unknown>>;
  return (
    <div style={{ width: 400, margin: '300px 100px', scale }}>
      <Any {...rest} value={now} {...{ [handler]: setNow }} />
      <p data-testid="value">{JSON.stringify(now)}</p>
    </div>
  );
}

/** The news for everybody, with the windows that are open. */
const News = ({ windows }: { windows: readonly string[] }) => (
  <>
    <SpokenNews />
    <Alerts />
    {['Lower', 'Upper'].map((title) => (
      <Window
        key={title}
        isOpen={windows.includes(title)}
        onClose={() => showWindows(...windows.filter((other) => other !== title))}
      >
        <WindowTitle>{title}</WindowTitle>
      </Window>
    ))}
  </>
);

/**
 * A page with the sliders, colour controls and news, for developers and tests. The application doesn't use it.
 */
const root = createRoot(document.getElementById('root') as HTMLElement);
/**
 * Part of each sample's key. A new key makes React mount the sample anew, so that a second `show`
 * of the same control starts from its own first value.
 */
let count = 0;
function showWindows(...windows: string[]) {
  // The page is up to date when the call returns, so a caller can look at it at once.
  flushSync(() => root.render(<News windows={windows} />));
}
Object.assign(window, {
  show: (sample: SampleProps) => flushSync(() => root.render(<Sample key={++count} {...sample} />)),
  showWindows,
  speak,
  showAlert,
  showNote,
});
