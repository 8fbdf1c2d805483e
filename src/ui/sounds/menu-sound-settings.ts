/*
 * Stores the menu sounds, their volumes and two flags as one JSON object in localStorage. Reading
 * repairs each field on its own, so a bad value doesn't discard the others. The setters go through
 * `change`, which merges into freshly read settings, stores the whole object and then dispatches
 * an event, so that a listener that reads again gets the new values.
 */
import { clamp } from '../../../shared/clamp.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { readStored } from '../../backend/read-stored.ts';
import { isKnownSound, type MenuSoundTarget } from './catalog.ts';

const STORAGE_KEY = 'morlavex-menu-sounds';
const CHANGED = 'menu-sound-settings-changed';

interface MenuSoundSettings {
  menuOpen: string;
  menuItem: string;
  /** The volume in whole percent. */
  menuOpenVolume: number;
  /**
   * Also in percent. Both volume fields must be named after their target plus 'Volume', since
   * their keys are built that way.
   */
  menuItemVolume: number;
  nodeOpenSoundEnabled: boolean;
  /**
   * With this, only one sound of a menu entry plays at a time, and sounds that are not loaded yet are
   * skipped.
   */
  simplifyMenuSounds: boolean;
}

const defaults: MenuSoundSettings = {
  menuOpen: 'mouse-click',
  menuItem: 'cuelume-tick',
  menuOpenVolume: 6,
  menuItemVolume: 15,
  nodeOpenSoundEnabled: true,
  simplifyMenuSounds: true,
};

/**
 * The check is per target: 'menu-item-default' is refused for `menuOpen`, which then gets
 * 'mouse-click'.
 */
const soundFor = (target: MenuSoundTarget, id: unknown) =>
  isKnownSound(target, id) ? id : defaults[target];

function volumeFor(target: MenuSoundTarget, value: unknown) {
  // `Number` turns blank strings and null into 0, which would silence the sound instead of giving
  // the default.
  const isNumeric = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const volume = isNumeric ? Number(value) : Number.NaN;
  // '7.6' becomes 8 and '250' becomes 100, while 'abc' gives NaN and so the target's default.
  return Number.isFinite(volume) ? clamp(Math.round(volume), 0, 100) : defaults[`${target}Volume`];
}

function normalize(stored: unknown): MenuSoundSettings {
  const fields = fieldsOf(stored);
  return {
    menuOpen: soundFor('menuOpen', fields.menuOpen),
    menuItem: soundFor('menuItem', fields.menuItem),
    menuOpenVolume: volumeFor('menuOpen', fields.menuOpenVolume),
    menuItemVolume: volumeFor('menuItem', fields.menuItemVolume),
    // Older versions have stored this under another name.
    nodeOpenSoundEnabled: Boolean(fields.nodeOpenSoundEnabled ?? fields.menuOpenEnabled ?? true),
    simplifyMenuSounds: fields.simplifyMenuSounds !== false,
  };
}

export const readMenuSoundSettings = () => normalize(readStored(STORAGE_KEY));

function change(changes: Partial<MenuSoundSettings>) {
  const detail = { ...readMenuSoundSettings(), ...changes };
  localStorage.setItem(STORAGE_KEY, JSON.stringify(detail));
  window.dispatchEvent(new CustomEvent(CHANGED, { detail }));
}

export function onMenuSoundsChange(listener: () => void) {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

export const chooseMenuSound = (target: MenuSoundTarget, id: string) =>
  change({ [target]: soundFor(target, id) });

export const setMenuSoundVolume = (target: MenuSoundTarget, volume: unknown) =>
  change({ [`${target}Volume`]: volumeFor(target, volume) });

export const setMenuSoundFlag = (
  field: 'nodeOpenSoundEnabled' | 'simplifyMenuSounds',
  isOn: boolean,
) => change({ [field]: isOn });
