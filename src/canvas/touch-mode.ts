import { create } from 'zustand';

const STORAGE_KEY = 'morlavex-touch-mode.v1';

interface TouchMode {
  /** Touch mode: one finger moves the canvas, two fingers zoom it. */
  isOn: boolean;
  /**
   * In touch mode, one finger selects instead of moving the canvas. Not stored beyond the window's life.
   */
  selects: boolean;
}

const readStored = () => globalThis.localStorage?.getItem(STORAGE_KEY) === 'true';

export const useTouchMode = create<TouchMode>(() => ({ isOn: readStored(), selects: false }));

export function setTouchMode(isOn: boolean) {
  localStorage.setItem(STORAGE_KEY, String(isOn));
  useTouchMode.setState({ isOn, selects: false });
}

export const setTouchSelecting = (selects: boolean) => useTouchMode.setState({ selects });

/** Whether a press on a node adds it to the selection, as with Shift. */
export function isTouchSelecting() {
  const { isOn, selects } = useTouchMode.getState();
  return isOn && selects;
}

/** Whether a press on the empty canvas moves it instead of drawing a selection box. */
export function isTouchPanning() {
  const { isOn, selects } = useTouchMode.getState();
  return isOn && !selects;
}
