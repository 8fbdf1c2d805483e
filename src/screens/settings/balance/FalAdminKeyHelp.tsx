import { useState } from 'react';
import { bundledMediaUrl } from '../../../backend/media-url.ts';
import styles from './balance.module.css';

const FILM_ID = 'fal-admin-key-video-help';

/** A "?" that shows a short film on how to create the key for reading the balance. */
export function FalAdminKeyHelp() {
  const [isShown, setShown] = useState(false);
  const show = () => setShown(true);
  const hide = () => setShown(false);
  return (
    <>
      <button
        type="button"
        className={styles.help}
        aria-label="How to add a Fal Admin API key"
        aria-controls={FILM_ID}
        aria-expanded={isShown}
        data-testid="fal-admin-key-help"
        onPointerEnter={show}
        onPointerLeave={hide}
        onFocus={show}
        onBlur={hide}
      >
        ?
      </button>
      {isShown && (
        <span ref={putOnTop} id={FILM_ID} popover="manual" role="tooltip" className={styles.film}>
          <video
            src={bundledMediaUrl('./fal-admin.mp4')}
            aria-label="How to create and add a Fal Admin API key"
            preload="metadata"
            autoPlay
            muted
            loop
            playsInline
          />
        </span>
      )}
    </>
  );
}

/** Opens the film as a popover, since the settings window would cut it off. */
const putOnTop = (film: HTMLElement | null) => film?.showPopover();
