/*
 * Chooses the controls for the current drawing tool: text gets its own options, the other tools
 * get sliders from a table. Each slider reads one number from the settings and reports a change of
 * just that one, so the receiver has to merge it into the rest.
 */
import { DoodleSettingSlider } from './DoodleSettingSlider.tsx';
import { DoodleTextOptions } from './DoodleTextOptions.tsx';
import styles from './doodle-controls.module.css';
import type { DoodleSettings, DoodleSettingsProps, DoodleTool } from './doodle-tools.ts';

/**
 * The names of those settings that hold a number. It turns the other names into `never`, which
 * vanishes from the union, so a slider can't be tied to a setting such as a font family.
 */
type NumberSetting = {
  [Name in keyof DoodleSettings]: DoodleSettings[Name] extends number ? Name : never;
}[keyof DoodleSettings];

interface Slider {
  setting: NumberSetting;
  testId: string;
}

/**
 * These ranges are shared, but the values aren't: each tool below names its own setting, so a
 * thicker ink leaves the erasers as they are.
 */
const THICKNESS = { label: 'Thickness', min: 2, max: 20, step: 2, suffix: 'px' };
const SMOOTHNESS = { label: 'Smoothness', min: 0, max: 100, step: 10, suffix: '%' };
const TOLERANCE = { label: 'Tolerance', min: 4, max: 40, step: 4, suffix: 'px' };

/**
 * The type check demands an entry for each tool except text, so a new tool doesn't compile until
 * it has its sliders here.
 */
const SLIDERS = {
  ink: [
    { ...THICKNESS, setting: 'inkSize', testId: 'ink-size' },
    { ...SMOOTHNESS, setting: 'velocityResponse', testId: 'velocity-response' },
  ],
  smooth: [
    { ...THICKNESS, setting: 'smoothSize', testId: 'smooth-size' },
    { ...SMOOTHNESS, setting: 'smoothing', testId: 'smoothing' },
  ],
  'point-eraser': [{ ...THICKNESS, setting: 'pointEraserSize', testId: 'point-eraser-size' }],
  'vector-eraser': [{ ...THICKNESS, setting: 'vectorEraserSize', testId: 'vector-eraser-size' }],
  select: [{ ...TOLERANCE, setting: 'selectionTolerance', testId: 'selection-tolerance' }],
} satisfies Record<Exclude<DoodleTool, 'text'>, (typeof THICKNESS & Slider)[]>;

export function DoodleSettingsPanel({
  tool,
  ...props
}: DoodleSettingsProps & { tool: DoodleTool }) {
  // This has to come before the lookup, because the table has no entry for text.
  if (tool === 'text') return <DoodleTextOptions {...props} />;
  const { settings, onChange } = props;
  return (
    <div className={styles.sliders} data-testid="image-edit-doodle-settings-panel">
      {SLIDERS[tool].map(({ setting, testId, ...slider }) => (
        <DoodleSettingSlider
          key={setting}
          {...slider}
          testId={`image-edit-doodle-${testId}`}
          value={settings[setting]}
          onChange={(value) => onChange({ [setting]: value })}
        />
      ))}
    </div>
  );
}
