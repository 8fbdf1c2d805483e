/*
 * Renders the coachmark over a small page and lets a script drive it through `window.teach` and
 * `window.calls`. Each `teach` replaces the sample in the state, whose props are laid over the
 * defaults of a closed coachmark. The actions it names become callbacks that record their names in
 * `calls`, where the script can read which ones ran and in what order.
 */
import '../../ui/theme.css';
import { type CSSProperties, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { Button } from '../../ui/button.tsx';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import { Window, WindowHeader } from '../../ui/window.tsx';
import { TutorialCoachmark, type TutorialCoachmarkProps } from './TutorialCoachmark.tsx';

/**
 * Kept outside the component, so renders and new samples add to the same array and don't empty it.
 */
const calls: string[] = [];
const ACTIONS = ['onPrimary', 'onSecondary', 'onTertiary', 'onBack', 'onExit'] as const;

interface Sample extends Partial<TutorialCoachmarkProps> {
  /** The place of the target. */
  place?: CSSProperties;
  /** The actions of this step. Each adds its name to `calls`. */
  actions?: readonly (typeof ACTIONS)[number][];
}

/** A page with a button, a menu and a window that the coachmark can highlight. */
function Page() {
  // `place` and `actions` are taken out here, so that only the coachmark's own props are spread
  // onto it.
  const [{ place, actions = [], ...props }, setSample] = useState<Sample>({});
  const [isWindowOpen, setWindowOpen] = useState(false);
  // `flushSync` puts the new sample into the DOM before `teach` returns. Nothing carries over from
  // the previous sample, so `teach({})` closes the coachmark.
  const teach = (sample: Sample) => flushSync(() => setSample(sample));
  Object.assign(window, { teach, calls });
  // `['onBack']` becomes one pair of name and callback, which `Object.fromEntries` turns into an
  // `onBack` prop. Actions that aren't named stay unset, and their buttons are then left out.
  const noted = actions.map((name) => [name, () => void calls.push(name)]);
  return (
    <main>
      <Button
        testId="target"
        style={{ position: 'fixed', top: 100, left: 100, width: 40, height: 40, ...place }}
      >
        +
      </Button>
      <input data-testid="field" style={{ position: 'fixed', bottom: 20, left: 20 }} />
      <div style={{ position: 'fixed', top: 20, right: 20 }}>
        <MenuButton testId="menu" label="Menu" face="Menu" width={200} popup="menu" align="right">
          {(close) => (
            <MenuItem
              testId="entry"
              onClick={() => {
                close();
                setWindowOpen(true);
              }}
            >
              Open the window
            </MenuItem>
          )}
        </MenuButton>
      </div>
      <Window
        isOpen={isWindowOpen}
        testId="window"
        style={{ width: 600, height: 400 }}
        onClose={() => setWindowOpen(false)}
      >
        <WindowHeader title="Window" closeLabel="Close" closeTestId="window-close" />
        <input data-testid="window-field" style={{ margin: 40 }} />
      </Window>
      <TutorialCoachmark
        open={false}
        title="Add an Image node"
        body="Open Add in the toolbar, then choose Image."
        {...props}
        {...Object.fromEntries(noted)}
      />
    </main>
  );
}

/** A page with the coachmark alone, for developers and tests. The application doesn't use it. */
createRoot(document.getElementById('root') as HTMLElement).render(<Page />);
