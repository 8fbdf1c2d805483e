import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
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

interface InTopWindowProps {
  children(isInWindow: boolean): ReactNode;
}

/**
 * Puts its content into the uppermost open window, if there is one. Outside of it nothing could be
 * pressed, and screen readers would leave it out.
 */
export function InTopWindow({ children }: InTopWindowProps) {
  const window = useOpenWindows(({ windows }) => windows.at(-1));
  return window ? createPortal(children(true), window) : children(false);
}
