/*
 * Shows one icon button for each sound mode and marks the current one as checked. A click only
 * writes the new mode. The hook supplies the value to mark, so there is no local copy that could
 * differ from it.
 */
import { VideoOff, Volume2, VolumeX } from 'lucide-react';
import {
  APP_AUDIO_MODE_OPTIONS,
  useAppAudioMode,
  writeAppAudioMode,
} from '../../ui/sounds/audio-mode.ts';
import styles from './top-bar.module.css';

/**
 * The keys have to match the ids of the options, since an id without an icon here would make React
 * fail when it renders the button.
 */
const icons = { 'mute-all': VolumeX, 'mute-videos': VideoOff, unmute: Volume2 };

/** Chooses which sounds of the application are on. */
export function AppAudioModeSelector() {
  const mode = useAppAudioMode();
  return (
    <div className={styles.audioModes} role="radiogroup" aria-label="Sound">
      {APP_AUDIO_MODE_OPTIONS.map(({ id, label }) => {
        const Icon = icons[id];
        return (
          // biome-ignore lint/a11y/useSemanticElements: three icons look alike on every platform
          <button
            key={id}
            type="button"
            title={label}
            role="radio"
            aria-checked={id === mode}
            data-mode={id}
            data-testid={`topbar-audio-${id}`}
            onClick={() => writeAppAudioMode(id)}
          >
            <Icon size={15} />
          </button>
        );
      })}
    </div>
  );
}
