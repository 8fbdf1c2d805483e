import { Ellipsis } from 'lucide-react';
import { IconButton } from '../../ui/icon-button.tsx';
import styles from './card.module.css';

/**
 * Opens the context menu by keyboard, for keyboards without a menu key. It is visible only when focused.
 */
export const OptionsButton = () => (
  <IconButton
    testId="node-options-button"
    label="Options"
    aria-haspopup="menu"
    className={styles.options}
    isOverPicture
    onClick={({ currentTarget }) => {
      const { left: clientX, bottom: clientY } = currentTarget.getBoundingClientRect();
      const place = { clientX, clientY, bubbles: true, cancelable: true };
      currentTarget.dispatchEvent(new MouseEvent('contextmenu', place));
    }}
  >
    <Ellipsis size={16} aria-hidden />
  </IconButton>
);
