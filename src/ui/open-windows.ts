import { createWindowStore } from '../backend/kept-for-account.ts';

/** The open windows, the uppermost last. */
const useOpenWindows = createWindowStore<{ windows: readonly HTMLElement[] }>(() => ({
  windows: [],
}));

/** Registers a window that has opened. Returns the function to call when it closes. */
export function addOpenWindow(window: HTMLElement) {
  useOpenWindows.setState(({ windows }) => ({ windows: [...windows, window] }));
  return () =>
    useOpenWindows.setState(({ windows }) => ({
      windows: windows.filter((other) => other !== window),
    }));
}

/**
 * The uppermost open window, if there is one. Nothing outside of it can be pressed, and screen readers
 * leave it out.
 */
export const useTopWindow = () => useOpenWindows(({ windows }) => windows.at(-1));
