/*
 * Lets a person pick how the canvas looks, with a row of picture tiles for most settings and two
 * switches for connections. Values are read through useAppearance and written through choose, so
 * nothing is kept in component state: a pick goes to the stored settings and comes back through
 * the hook. The small helpers above the component draw the preview pictures from a name, a number
 * or an SVG path. Tiles that carry a reason are shown but can't be picked.
 */
import { Monitor, Moon, Sun } from 'lucide-react';
import { GenerationLoader } from '../../canvas/cards/GenerationLoader.tsx';
import {
  type AppearanceSettings,
  readAppearanceSettings,
  saveAppearanceSettings,
  useAppearance,
} from '../../ui/appearance.ts';
import { SettingRow, Tiles, ToggleRow } from './SettingRow.tsx';
import styles from './settings.module.css';

/**
 * Takes the field first and the value later, so choose('theme') can be handed over directly as a
 * handler. The settings are read again at the moment of the choice, not at render, because the
 * whole object is saved: choose('theme')('dark') replaces theme and carries the other fields over
 * as they stand then. The Field type ties the value to its field, so a spacing can't be saved as a
 * theme.
 */
const choose =
  <Field extends keyof AppearanceSettings>(field: Field) =>
  (value: AppearanceSettings[Field]) =>
    saveAppearanceSettings({ ...readAppearanceSettings(), [field]: value });

/**
 * Given as a tile's reason, which is what disables the tile in Tiles and supplies the text of its
 * hint.
 */
const SOON = 'Coming soon';

/**
 * Draws the real loader in preview mode, so the tile shows the same component as the setting is
 * about.
 */
const loader = (loaderStyle: AppearanceSettings['generationLoaderStyle']) => (
  <GenerationLoader preview loaderStyle={loaderStyle} label="Generating image" />
);
/**
 * The name is passed as a data attribute, which leaves the colors of the picture to the
 * stylesheet.
 */
const theme = (name: string) => <i className={styles.theme} data-theme={name} />;
/**
 * Strength is suggested by opacity: 0.2, 0.4 and 0.6 for light, medium and strong.
 */
const blur = (opacity: number) => <i className={styles.blur} style={{ opacity }} />;
/**
 * The gap is the side of one square background tile in pixels, so dots(8) repeats the pattern
 * every 8 pixels in both directions. These sizes belong to the preview and are not what gets
 * saved.
 */
const dots = (gap: number) => (
  <i className={styles.dots} style={{ backgroundSize: `${gap}px ${gap}px` }} />
);
/**
 * The two circles are fixed, so a path has to fit between them. With centers at x 22 and 98 and a
 * radius of 3, their inner edges lie at 25 and 95, which is where the paths below start and end.
 * The picture is hidden from screen readers because the tile has its own label.
 */
const line = (path: string) => (
  <svg viewBox="0 0 120 42" className={styles.line} aria-hidden="true">
    <path d={path} />
    <circle cx="22" cy="31" r="3" />
    <circle cx="98" cy="11" r="3" />
  </svg>
);

export function AppearanceTab() {
  // Both stored flags say what to hide, while the switches say what to show, so the value is
  // inverted on the way in and out. A stored true gives a switch that is off; turning it on saves
  // false.
  const hidesConnections = useAppearance('hideConnectionsForInactiveNodes');
  const hidesConnectors = useAppearance('hideConnectorsOnHover');
  // Several useAppearance calls sit in the markup below. They are hooks, so the rows that contain
  // them must not become conditional.
  return (
    <>
      <SettingRow title="Theme" text="Choose your preferred color scheme.">
        <Tiles
          name="Theme"
          value={useAppearance('theme')}
          onChoose={choose('theme')}
          tiles={[
            {
              value: 'light',
              label: 'Light',
              picture: theme('light'),
              reason: SOON,
              icon: <Sun size={14} aria-hidden />,
            },
            {
              value: 'dark',
              label: 'Dark',
              picture: theme('dark'),
              icon: <Moon size={14} aria-hidden />,
            },
            {
              value: 'system',
              label: 'System',
              picture: theme('system'),
              reason: SOON,
              icon: <Monitor size={14} aria-hidden />,
            },
          ]}
        />
      </SettingRow>
      <SettingRow
        title="Generation Loader"
        text="Choose the animation shown while image and video nodes are generating."
      >
        <Tiles
          name="Generation Loader"
          value={useAppearance('generationLoaderStyle')}
          onChoose={choose('generationLoaderStyle')}
          tiles={[
            {
              value: 'orbit-dots',
              label: 'Orbit Dots',
              picture: loader('orbit-dots'),
              note: 'The original dotted generation animation.',
            },
            {
              value: 'pulse-beam',
              label: 'Pulse Beam',
              picture: loader('pulse-beam'),
              note: 'A glass panel with a breathing border beam.',
            },
          ]}
        />
      </SettingRow>
      <SettingRow
        title="Background Blur"
        remark="only on desktop apps"
        text="Control the blur intensity of the canvas background."
      >
        <Tiles
          name="Background Blur"
          value={useAppearance('blurIntensity')}
          tiles={[
            { value: 'light', label: 'Light', picture: blur(0.2), reason: SOON },
            { value: 'medium', label: 'Medium', picture: blur(0.4), reason: SOON },
            { value: 'strong', label: 'Strong', picture: blur(0.6), reason: SOON },
          ]}
        />
      </SettingRow>
      <SettingRow title="Background Spacing" text="Control the distance between pattern marks.">
        <Tiles
          name="Background Spacing"
          value={useAppearance('backgroundSpacing')}
          onChoose={choose('backgroundSpacing')}
          tiles={[
            { value: 'small', label: 'Small', picture: dots(8) },
            { value: 'medium', label: 'Medium', picture: dots(11) },
            { value: 'large', label: 'Large', picture: dots(14) },
          ]}
        />
      </SettingRow>
      <SettingRow
        title="Connector Style"
        text="Choose how canvas connections and connector handles behave."
      >
        <Tiles
          name="Connector Style"
          value={useAppearance('connectorStyle')}
          onChoose={choose('connectorStyle')}
          tiles={[
            { value: 'bezier', label: 'Bezier', picture: line('M25 31C65 31 55 11 95 11') },
            { value: 'linear', label: 'Linear', picture: line('M25 30L95 12'), reason: SOON },
            {
              value: 'linear-auto',
              label: 'Linear Auto',
              reason: SOON,
              picture: line('M25 31H60V11H95'),
            },
          ]}
        />
        <ToggleRow
          label="Show Connections for inactive nodes"
          text="Show connection lines even when their nodes are not selected."
          testId="show-connections-switch"
          isOn={!hidesConnections}
          onChange={(isOn) => choose('hideConnectionsForInactiveNodes')(!isOn)}
        />
        <ToggleRow
          label="Show Connectors when hovering"
          text="Show connector handles when hovering over inactive nodes or groups."
          testId="show-connectors-switch"
          isOn={!hidesConnectors}
          onChange={(isOn) => choose('hideConnectorsOnHover')(!isOn)}
        />
      </SettingRow>
    </>
  );
}
