/*
 * Shows the sound settings: the app-wide audio mode, two switches for menu sounds, and a card each
 * for the menu open and menu item sounds. The values live in the audio modules, and the controls
 * write straight to them. Changes come back through useAppAudioMode and useMenuSounds, so the tab
 * and both cards follow the same stored settings without passing them to one another. The cards
 * also play a sound after a change, so the person hears the result.
 */
import { type CSSProperties, useSyncExternalStore } from 'react';
import ranges from '../../ui/range.module.css';
import { Select } from '../../ui/select.tsx';
import {
  APP_AUDIO_MODE_OPTIONS,
  useAppAudioMode,
  writeAppAudioMode,
} from '../../ui/sounds/audio-mode.ts';
import { type MenuSoundTarget, soundCatalogs } from '../../ui/sounds/catalog.ts';
import {
  chooseMenuSound,
  onMenuSoundsChange,
  readMenuSoundSettings,
  setMenuSoundFlag,
  setMenuSoundVolume,
} from '../../ui/sounds/menu-sound-settings.ts';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { SettingRow, ToggleRow } from './SettingRow.tsx';
import styles from './settings.module.css';

/** The settings as text, since React compares them and each call returns a new object. */
const readAsText = () => JSON.stringify(readMenuSoundSettings());
/**
 * useSyncExternalStore compares snapshots by identity, and a new object on each read would look
 * like an endless change; equal texts compare as equal. Parsing gives a fresh object on each
 * render, so the result shouldn't serve as an effect dependency.
 */
const useMenuSounds = () =>
  JSON.parse(useSyncExternalStore(onMenuSoundsChange, readAsText)) as ReturnType<
    typeof readMenuSoundSettings
  >;

/**
 * Of the menu sound settings, just the two flags are read here; the sound and volume are read by
 * the cards themselves.
 */
export function SoundsTab() {
  const mode = useAppAudioMode();
  const { simplifyMenuSounds, nodeOpenSoundEnabled } = useMenuSounds();
  return (
    <>
      <SettingRow
        title="App audio"
        text="Mute everything, mute video playback only, or restore all sounds."
      >
        <div className={styles.segments} role="radiogroup" aria-label="App audio">
          {APP_AUDIO_MODE_OPTIONS.map(({ id, label }) => (
            <label key={id} data-testid={`app-audio-${id}`}>
              <input
                type="radio"
                name="app-audio"
                checked={id === mode}
                onChange={() => writeAppAudioMode(id)}
              />
              {label}
            </label>
          ))}
        </div>
      </SettingRow>
      <SettingRow
        title="Menu Sounds"
        text="Customize the menu open sound and the menu item hover sound."
      >
        <ToggleRow
          label="Simplify Sounds in menu"
          text="Cut the current hover sound immediately when the cursor leaves a menu item."
          testId="simplify-sounds-toggle"
          isOn={simplifyMenuSounds}
          onChange={(isOn) => setMenuSoundFlag('simplifyMenuSounds', isOn)}
        />
        <ToggleRow
          label="Node Open Sound"
          text="Play the selected Menu Open sound when a node's controls open."
          testId="node-open-sound-toggle"
          isOn={nodeOpenSoundEnabled}
          onChange={(isOn) => setMenuSoundFlag('nodeOpenSoundEnabled', isOn)}
        />
      </SettingRow>
      <div className={styles.pair}>
        <SoundCard
          target="menuOpen"
          title="Menu Open"
          text="Plays when a canvas or node context menu opens."
        />
        <SoundCard target="menuItem" title="Menu Item" text="Plays when hovering menu items." />
      </div>
    </>
  );
}

interface SoundCardProps {
  /**
   * Doubles as the key of the setting, the key of the catalog and the start of the test ids.
   */
  target: MenuSoundTarget;
  title: string;
  text: string;
}

/**
 * The slider runs from 0 to 100, and the same number is shown as text, read out through
 * aria-valuetext and handed to the stylesheet: a volume of 40 sets --share to 40%.
 */
function SoundCard({ target, title, text }: SoundCardProps) {
  const settings = useMenuSounds();
  const { previewMenuSound, playHoverSound } = useSounds();
  // The volume is stored under the target's name plus "Volume", so menuOpen reads
  // settings.menuOpen and settings.menuOpenVolume. Renaming either key in the store would break
  // this lookup.
  const [sound, volume] = [settings[target], settings[`${target}Volume`]];
  // Dragging the slider saves the volume on each change but plays a sound once, when the pointer
  // is released. The menu item card uses the regular hover sound for that, the other card a
  // preview of its chosen sound.
  return (
    <section className={styles.card} aria-label={title}>
      <h3>{title}</h3>
      <p className={styles.dim}>{text}</p>
      <Select
        label={`${title} sound`}
        testId={`${target}-sound`}
        value={sound}
        options={soundCatalogs[target].map(({ id, label }) => [id, label])}
        onChange={(id) => {
          // The choice is saved first and then played. The preview gets the new id as an argument
          // because sound in this closure is still the previous one until the next render.
          chooseMenuSound(target, id);
          previewMenuSound(target, id, volume);
        }}
      />
      <label className={styles.volume}>
        <span>Volume Intensity</span>
        <span>{volume}%</span>
        <input
          type="range"
          className={ranges.range}
          aria-label="Volume Intensity"
          aria-valuetext={`${volume}%`}
          style={{ '--share': `${volume}%` } as CSSProperties}
          min={0}
          max={100}
          value={volume}
          data-testid={`${target}-volume`}
          onChange={({ currentTarget }) => setMenuSoundVolume(target, currentTarget.value)}
          onPointerUp={() =>
            target === 'menuItem' ? playHoverSound() : previewMenuSound(target, sound, volume)
          }
        />
      </label>
    </section>
  );
}
