/*
 * Lists the sounds offered for opening menus and for menu entries, and looks them up by id. Both
 * lists begin with a default entry of their own and continue with the same shared ones, so a
 * shared id fits either target, while a default's id fits only one.
 */
import type { SoundName } from 'cuelume';

/** When the sound plays: when a menu opens, or when the pointer enters an entry. */
export type MenuSoundTarget = 'menuOpen' | 'menuItem';

export type SoundEntry = { id: string; label: string } & (
  | { kind: 'default-open' | 'default-item' }
  | { kind: 'file'; src: string }
  | { kind: 'cuelume'; cuelumeSound: SoundName }
);

/**
 * The label doubles as the file name: 'Tok' gives `./sounds/Tok.mp3`, so a renamed label needs a
 * renamed file.
 */
const file = (id: string, label: string): SoundEntry => ({
  id,
  label,
  kind: 'file',
  src: `./sounds/${label}.mp3`,
});

const cue = (cuelumeSound: SoundName, label: string): SoundEntry => ({
  id: `cuelume-${cuelumeSound}`,
  label,
  kind: 'cuelume',
  cuelumeSound,
});

const shared = [
  file('game-ui', 'Game UI'),
  file('mouse-click', 'Mouse Click'),
  file('tech-gadget', 'Tech Gadget'),
  file('tok', 'Tok'),
  cue('droplet', 'Droplet'),
  cue('bloom', 'Bloom'),
  cue('whisper', 'Whisper'),
  cue('tick', 'Tick'),
  cue('release', 'Release'),
  cue('toggle', 'Toggle'),
  cue('page', 'Page'),
  cue('ready', 'Ready'),
];

/** The sounds that the person can choose from. */
export const soundCatalogs: Record<MenuSoundTarget, readonly [SoundEntry, ...SoundEntry[]]> = {
  menuOpen: [
    { id: 'menu-open-default', label: 'Menu Open Default', kind: 'default-open' },
    ...shared,
  ],
  menuItem: [
    { id: 'menu-item-default', label: 'Menu Item Default', kind: 'default-item' },
    ...shared,
  ],
};

/**
 * `flatMap` drops the empty arrays, which leaves the sources of the file entries.
 */
export const soundFiles = shared.flatMap((entry) => (entry.kind === 'file' ? entry.src : []));

export const isKnownSound = (target: MenuSoundTarget, id: unknown): id is string =>
  soundCatalogs[target].some((entry) => entry.id === id);

/**
 * An unknown id falls back to the target's first entry, which the tuple type guarantees to exist.
 */
export const findSound = (target: MenuSoundTarget, id: string) =>
  soundCatalogs[target].find((entry) => entry.id === id) ?? soundCatalogs[target][0];
