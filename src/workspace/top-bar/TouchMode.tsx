/*
 * Two controls share one touch-mode store: a menu entry flips touch mode itself, and a button
 * flips selecting within it. Both read the stored value and write back its opposite on a click, so
 * neither keeps state of its own.
 */
import { Pointer, SquareDashedMousePointer } from 'lucide-react';
import { setTouchMode, setTouchSelecting, useTouchMode } from '../../canvas/activity/touch-mode.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuItem } from '../../ui/menu-button.tsx';
import styles from './top-bar.module.css';

/** Turns touch mode on and off. In touch mode, fingers move the canvas instead of selecting. */
export function TouchModeEntry() {
  const isTouchModeEnabled = useTouchMode((mode) => mode.isTouchModeEnabled);
  return (
    <MenuItem
      testId="topbar-settings-touch-mode"
      className={isTouchModeEnabled ? styles.touching : undefined}
      icon={<Pointer size={15} />}
      note={<span className={styles.onOff}>{isTouchModeEnabled ? 'On' : 'Off'}</span>}
      scramble="slow"
      onClick={() => setTouchMode(!isTouchModeEnabled)}
    >
      Touch Mode
    </MenuItem>
  );
}

/** Lets fingers select in touch mode. */
export function TouchSelectButton() {
  const { isTouchModeEnabled, isTouchSelectMode } = useTouchMode();
  // Without touch mode the button takes no room in the bar. The stored select flag is left as it
  // is.
  if (!isTouchModeEnabled) return null;
  // The words tell the present state, not what a press would do.
  const label = isTouchSelectMode ? 'Select mode on' : 'Select mode off';
  return (
    <IconButton
      className={styles.touchSelect}
      label={label}
      title={label}
      aria-pressed={isTouchSelectMode}
      testId="topbar-touch-select"
      onClick={() => setTouchSelecting(!isTouchSelectMode)}
    >
      <SquareDashedMousePointer size={16} />
    </IconButton>
  );
}
