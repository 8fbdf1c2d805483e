interface Setting {
  /** Whether the setting is for images, videos or both. */
  of: 'image' | 'video' | 'both';
  /** The type of its value, or the list of all possible values. */
  holds: 'text' | 'number' | 'flag' | readonly string[];
  /** The setting's name in an order, if it differs. */
  orderedAs?: string;
}

/**
 * All settings of pictures and clips. The fields of nodes, results and remembered settings follow from
 * this list. Code that treats each setting separately uses the types `AllSettings`, `SettingOf` or
 * `OrderField`, so that it doesn't compile until a new setting is added there.
 */
export const GENERATION_SETTINGS = {
  aspectRatio: { of: 'both', holds: 'text' },
  resolution: { of: 'both', holds: 'text' },
  imageQuality: { of: 'image', holds: 'text' },
  transparentBackground: { of: 'image', holds: 'flag' },
  videoDuration: { of: 'video', holds: 'number', orderedAs: 'duration' },
  generateAudio: { of: 'video', holds: 'flag' },
  variationCount: { of: 'image', holds: 'number', orderedAs: 'variations' },
  grokImagineMode: { of: 'video', holds: ['fun', 'normal', 'spicy'] },
  webSearch: { of: 'both', holds: 'flag' },
  autoCrop: { of: 'video', holds: 'flag' },
  thinkingLevel: { of: 'image', holds: ['low', 'high'] },
  klingReferenceMode: { of: 'image', holds: ['subject', 'face'] },
  klingFaceIntensity: { of: 'image', holds: 'number' },
  klingSubjectIntensity: { of: 'image', holds: 'number' },
} as const satisfies Record<string, Setting>;

type Settings = typeof GENERATION_SETTINGS;
type Medium = 'image' | 'video';

/** The names of the settings of pictures, of clips, or of both together. */
export type SettingOf<Made extends Medium = Medium> = {
  [Name in keyof Settings]: Settings[Name]['of'] extends Made | 'both' ? Name : never;
}[keyof Settings];

type Held<Kind> = Kind extends 'text'
  ? string
  : Kind extends 'number'
    ? number
    : Kind extends 'flag'
      ? boolean
      : Kind extends readonly (infer Option)[]
        ? Option
        : never;

/** The settings of a node, or some of them. */
export type ModelSettings<Made extends Medium = Medium> = {
  [Name in SettingOf<Made>]?: Held<Settings[Name]['holds']>;
};

/** The same, but each setting must be mentioned, even if it is undefined. */
export type AllSettings<Made extends Medium = Medium> = {
  [Name in SettingOf<Made>]: ModelSettings<Made>[Name];
};

/** The names of the settings in an order. */
export type OrderField<Made extends Medium> = {
  [Name in SettingOf<Made>]: Settings[Name] extends { orderedAs: infer Field extends string }
    ? Field
    : Name;
}[SettingOf<Made>];

export const SETTING_NAMES = Object.keys(GENERATION_SETTINGS) as SettingOf[];

export const settingNamesOf = <Made extends Medium>(made: Made) =>
  SETTING_NAMES.filter((name) =>
    [made, 'both'].includes(GENERATION_SETTINGS[name].of),
  ) as SettingOf<Made>[];

/** The settings of a node that have a value. */
export const pickModelSettings = (node: ModelSettings): ModelSettings =>
  Object.fromEntries(
    SETTING_NAMES.filter((name) => node[name] !== undefined).map((name) => [name, node[name]]),
  );

/** All settings, including undefined ones, which remove the earlier values of a node. */
export const allSettingsOf = <Made extends Medium>(made: Made, node: ModelSettings) =>
  Object.fromEntries(settingNamesOf(made).map((name) => [name, node[name]])) as AllSettings<Made>;

/** The settings that have changed. Undefined if none has. */
export function changedSettings(before: ModelSettings, now: ModelSettings) {
  const changed = SETTING_NAMES.filter((name) => name in now && now[name] !== before[name]);
  return changed.length > 0
    ? (Object.fromEntries(changed.map((name) => [name, now[name]])) as ModelSettings)
    : undefined;
}
