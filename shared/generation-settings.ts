interface Setting {
  /** What is made with it. */
  of: 'image' | 'video' | 'both';
  /** What it holds: a list has all that can be chosen. */
  holds: 'text' | 'number' | 'flag' | readonly string[];
  /** Its name in an order, where that is another one. */
  orderedAs?: string;
}

/**
 * Every setting of a picture or a clip. The node, what a result was made with, and what is remembered
 * for a model follow from this list. Whoever has to treat each setting in its own way says so with
 * `AllSettings`, `SettingOf` or `OrderField`, and doesn't compile until a new one has its place there.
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

/** The same with a word about each of them. */
export type AllSettings<Made extends Medium = Medium> = {
  [Name in SettingOf<Made>]: ModelSettings<Made>[Name];
};

/** The names under which an order tells the settings. */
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

/** Those that say something. */
export const pickModelSettings = (node: ModelSettings): ModelSettings =>
  Object.fromEntries(
    SETTING_NAMES.filter((name) => node[name] !== undefined).map((name) => [name, node[name]]),
  );

/** All of them, also those that say nothing: put into a node, they take away what it had. */
export const allSettingsOf = <Made extends Medium>(made: Made, node: ModelSettings) =>
  Object.fromEntries(settingNamesOf(made).map((name) => [name, node[name]])) as AllSettings<Made>;

/** What is other than before; nothing when all is the same. */
export function changedSettings(before: ModelSettings, now: ModelSettings) {
  const changed = SETTING_NAMES.filter((name) => name in now && now[name] !== before[name]);
  return changed.length > 0
    ? (Object.fromEntries(changed.map((name) => [name, now[name]])) as ModelSettings)
    : undefined;
}
