import { Pointer, SquareDashedMousePointer } from 'lucide-react';
import { setTouchMode, setTouchSelecting, useTouchMode } from '../../canvas/touch-mode.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuItem } from '../../ui/menu-button.tsx';
import styles from './top-bar.module.css';

/** Turns touch mode on and off. In touch mode, fingers move the canvas instead of selecting. */
export function TouchModeEntry() {
  const isOn = useTouchMode((mode) => mode.isOn);
  return (
    <MenuItem
      testId="topbar-settings-touch-mode"
      className={isOn ? styles.touching : undefined}
      icon={<Pointer size={15} />}
      note={<span className={styles.onOff}>{isOn ? 'On' : 'Off'}</span>}
      scramble="slow"
      onClick={() => setTouchMode(!isOn)}
    >
      Touch Mode
    </MenuItem>
  );
}

/** Lets fingers select in touch mode. */
export function TouchSelectButton() {
  const { isOn, selects } = useTouchMode();
  if (!isOn) return null;
  const label = selects ? 'Select mode on' : 'Select mode off';
  return (
    <IconButton
      className={styles.touchSelect}
      label={label}
      title={label}
      aria-pressed={selects}
      testId="topbar-touch-select"
      onClick={() => setTouchSelecting(!selects)}
    >
      <SquareDashedMousePointer size={16} />
    </IconButton>
  );
}
