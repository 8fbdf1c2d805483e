/*
 * Offers the sound modes as a group of icon buttons that behave like radio buttons. The hook tells
 * which one is checked, and a click saves the id of its button, with no state kept in between.
 */
import { VideoOff, Volume2, VolumeX } from 'lucide-react';
import { audioModes, saveAudioMode, useAudioMode } from '../../ui/sounds/audio-mode.ts';
import styles from './top-bar.module.css';

/**
 * Looked up by the id of each mode, so a new mode also needs an entry here.
 */
const icons = { 'mute-all': VolumeX, 'mute-videos': VideoOff, unmute: Volume2 };

/** What of the application may be heard. */
export function AudioModeChoice() {
  const mode = useAudioMode();
  return (
    <div className={styles.audioModes} role="radiogroup" aria-label="Sound">
      {audioModes.map(({ id, label }) => {
        // The capital letter matters, because JSX takes a lowercase tag for an HTML element.
        const Icon = icons[id];
        return (
          // biome-ignore lint/a11y/useSemanticElements: three icons look alike on every platform
          <button
            key={id}
            type="button"
            aria-label={label}
            title={label}
            role="radio"
            aria-checked={id === mode}
            data-mode={id}
            data-testid={`topbar-audio-${id}`}
            onClick={() => saveAudioMode(id)}
          >
            <Icon size={15} />
          </button>
        );
      })}
    </div>
  );
}
