import { VideoOff, Volume2, VolumeX } from 'lucide-react';
import { audioModes, saveAudioMode, useAudioMode } from '../../ui/sounds/audio-mode.ts';
import styles from './top-bar.module.css';

const icons = { 'mute-all': VolumeX, 'mute-videos': VideoOff, unmute: Volume2 };

/** What of the application may be heard. */
export function AudioModeChoice() {
  const mode = useAudioMode();
  return (
    <fieldset className={styles.audioModes} aria-label="Sound">
      {audioModes.map(({ id, label }) => {
        const Icon = icons[id];
        return (
          <button
            key={id}
            type="button"
            aria-label={label}
            title={label}
            aria-pressed={id === mode}
            data-mode={id}
            data-testid={`topbar-audio-${id}`}
            onClick={() => saveAudioMode(id)}
          >
            <Icon size={15} />
          </button>
        );
      })}
    </fieldset>
  );
}
