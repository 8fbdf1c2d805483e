import { createWindowStore } from '../../backend/kept-for-account.ts';

const STORAGE_KEY = 'morlavex-touch-mode.v1';

interface TouchMode {
  /** Touch mode: one finger moves the canvas, two fingers zoom it. */
  isTouchModeEnabled: boolean;
  /**
   * In touch mode, one finger selects instead of moving the canvas. Not stored beyond the window's life.
   */
  isTouchSelectMode: boolean;
}

const readStored = () => globalThis.localStorage?.getItem(STORAGE_KEY) === 'true';

export const useTouchMode = createWindowStore<TouchMode>(() => ({
  isTouchModeEnabled: readStored(),
  isTouchSelectMode: false,
}));

export function setTouchMode(isTouchModeEnabled: boolean) {
  localStorage.setItem(STORAGE_KEY, String(isTouchModeEnabled));
  useTouchMode.setState({ isTouchModeEnabled, isTouchSelectMode: false });
}

export const setTouchSelecting = (isTouchSelectMode: boolean) =>
  useTouchMode.setState({ isTouchSelectMode });

/** Whether a press on a node adds it to the selection, as with Shift. */
export function isTouchSelecting() {
  const { isTouchModeEnabled, isTouchSelectMode } = useTouchMode.getState();
  return isTouchModeEnabled && isTouchSelectMode;
}

/** Whether a press on the empty canvas moves it instead of drawing a selection box. */
export function isTouchPanning() {
  const { isTouchModeEnabled, isTouchSelectMode } = useTouchMode.getState();
  return isTouchModeEnabled && !isTouchSelectMode;
}
