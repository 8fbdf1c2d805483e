import { create } from 'zustand';

const STORAGE_KEY = 'morlavex-touch-mode.v1';

interface TouchMode {
  /** One finger moves the canvas, two pinch it. */
  isOn: boolean;
  /** One finger selects after all; until the window closes. */
  selects: boolean;
}

const readStored = () => globalThis.localStorage?.getItem(STORAGE_KEY) === 'true';

export const useTouchMode = create<TouchMode>(() => ({ isOn: readStored(), selects: false }));

export function setTouchMode(isOn: boolean) {
  localStorage.setItem(STORAGE_KEY, String(isOn));
  useTouchMode.setState({ isOn, selects: false });
}

export const setTouchSelects = (selects: boolean) => useTouchMode.setState({ selects });

/** A press on a node picks it without Shift. */
export function isTouchSelecting() {
  const { isOn, selects } = useTouchMode.getState();
  return isOn && selects;
}

/** A press on the empty canvas moves it instead of drawing a selection. */
export function isTouchPanning() {
  const { isOn, selects } = useTouchMode.getState();
  return isOn && !selects;
}
