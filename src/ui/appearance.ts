import { fieldsOf } from '../../shared/fields.ts';
import { createWindowStore } from '../backend/kept-for-account.ts';
import { readStored } from '../backend/read-stored.ts';

const STORAGE_KEY = 'morlavex-appearance-settings';
const CHANGED = 'appearance-settings-changed';

const choices = {
  theme: ['dark', 'light', 'system'],
  blurIntensity: ['medium', 'light', 'strong'],
  backgroundSpacing: ['small', 'medium', 'large'],
  connectorStyle: ['bezier', 'linear', 'linear-auto'],
  generationLoaderStyle: ['pulse-beam', 'orbit-dots'],
} as const;

type Choices = typeof choices;
type Choice = keyof Choices;

/** The person's settings for the look of the canvas. The first choice of each list is the default. */
export type AppearanceSettings = { [Field in Choice]: Choices[Field][number] } & {
  hideConnectorsOnHover: boolean;
  hideConnectionsForInactiveNodes: boolean;
};

export function normalizeAppearanceSettings(stored: unknown): AppearanceSettings {
  const fields = fieldsOf(stored);
  const chosen = Object.entries(choices).map(([field, allowed]) => [
    field,
    allowed.find((value) => value === fields[field]) ?? allowed[0],
  ]);
  return {
    ...Object.fromEntries(chosen),
    // Stored as "show", so that a missing value hides them.
    hideConnectorsOnHover: fields.showConnectorsOnHover !== true,
    hideConnectionsForInactiveNodes: fields.showConnectionsForInactiveNodes !== true,
  };
}

export const DEFAULT_APPEARANCE_SETTINGS = normalizeAppearanceSettings({});

export const readAppearanceSettings = () => normalizeAppearanceSettings(readStored(STORAGE_KEY));

export function saveAppearanceSettings(settings: AppearanceSettings) {
  const { hideConnectorsOnHover, hideConnectionsForInactiveNodes, ...chosen } = settings;
  const stored = {
    ...Object.fromEntries(Object.keys(choices).map((field) => [field, chosen[field as Choice]])),
    showConnectorsOnHover: !hideConnectorsOnHover,
    showConnectionsForInactiveNodes: !hideConnectionsForInactiveNodes,
  };
  localStorage.setItem(STORAGE_KEY, JSON.stringify(stored));
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: normalizeAppearanceSettings(stored) }));
}

const systemIsDark = () => matchMedia('(prefers-color-scheme: dark)');

export const resolveCanvasTheme = (theme: AppearanceSettings['theme']) => {
  if (theme !== 'system') return theme;
  return systemIsDark().matches ? 'dark' : 'light';
};

export function toggleCanvasTheme() {
  const settings = readAppearanceSettings();
  const theme = resolveCanvasTheme(settings.theme) === 'dark' ? 'light' : 'dark';
  saveAppearanceSettings({ ...settings, theme });
}

/**
 * Applies the chosen theme to the page, or that of the system. Returns the function that stops following
 * it.
 */
export function followCanvasTheme() {
  const apply = () => {
    const theme = resolveCanvasTheme(readAppearanceSettings().theme);
    const root = document.documentElement;
    root.setAttribute('data-canvas-theme', theme);
    root.classList.toggle('dark', theme === 'dark');
    root.style.colorScheme = theme;
  };
  const system = systemIsDark();
  apply();
  window.addEventListener(CHANGED, apply);
  system.addEventListener('change', apply);
  return () => {
    window.removeEventListener(CHANGED, apply);
    system.removeEventListener('change', apply);
  };
}

/** The settings at the start. The first start on a computer also stores the defaults. */
function getInitialAppearanceSettings() {
  const settings = readAppearanceSettings();
  try {
    if (!localStorage.getItem(STORAGE_KEY)) saveAppearanceSettings(settings);
  } catch {
    // Without storage, the settings last until the window closes.
  }
  return settings;
}

const useSettings = createWindowStore(getInitialAppearanceSettings);

// Some tests import this module without a window.
globalThis.window?.addEventListener(CHANGED, (event) => {
  useSettings.setState((event as CustomEvent<AppearanceSettings>).detail);
});

/** One setting of the canvas's look. The component renders again only when it changes. */
export const useAppearance = <Field extends keyof AppearanceSettings>(field: Field) =>
  useSettings((settings) => settings[field]);
