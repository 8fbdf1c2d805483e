import { isMotionControlModel } from '../../shared/models/video-mode.ts';
import type { Random } from '../kit/random.ts';
import type { Seen, SeenPanel } from './seen.ts';
import type { Knowledge, Model } from './shown-order.ts';
import type { PlayedWindow } from './window.ts';

/** What a person has chosen for a card, and expects to get back. */
export interface Wishes {
  model?: Model;
  /** The values of controls, by their names. */
  settings: Map<string, string>;
}

/** A card's panel as the person saw it last. */
interface Reading {
  panel: SeenPanel;
  /** The number of deeds that were done then. Without another one, the panel still counts. */
  at: number;
}

/** A card that was to be generated. */
export interface Asked {
  /** Its panel as the person saw it last. Without one, nobody knows what to expect. */
  panel?: SeenPanel;
  /** Nothing has happened since they saw it. */
  isFresh: boolean;
  /** Some of its inputs were still to be made. */
  isEarly: boolean;
}

interface Moment {
  id: string;
  shown: string;
  wishes: Map<string, Wishes>;
  surroundings: number;
}

export interface Round {
  seed: number;
  random: Random;
  window: PlayedWindow;
  knowledge: Knowledge & { clips: Map<string, string> };
  story: string[];
  findings: { kind: string; told: string }[];
  /** The number of deeds done. */
  done: number;
  /** The media and the texts on the canvas before the person begins, as far as they are still there. */
  given: readonly string[];
  /** The cards that the person has made, and those of them that are there now. */
  made: string[];
  cards: readonly string[];
  keys: ReadonlySet<string>;
  off: ReadonlySet<string>;
  seen: Seen;
  wishes: Map<string, Wishes>;
  /** Somebody has chosen a shape, which new cards may have as well. */
  isShapeChosen: boolean;
  /** The cards whose model came with them: from a recipe, from a blueprint or by the assistant. */
  foreign: Set<string>;
  /** The model that the person has chosen last for each type. New cards start with it. */
  usual: Map<string, Model>;
  /** How many media went along with the order that each card waits for, and with its last result. */
  sentWith: Map<string, number>;
  madeFrom: Map<string, number>;
  panels: Map<string, Reading>;
  asked: Map<string, Asked>;
  /** What was seen, by the number of steps that undo can take back. */
  moments: Map<number, Moment>;
  /** Changes with everything that undo doesn't take back. */
  surroundings: number;
}

export function complain({ findings, story }: Round, kind: string, told: string) {
  findings.push({ kind, told });
  story.push(`   WRONG: ${kind}: ${told}`);
}

export function wishesFor({ wishes }: Round, id: string) {
  const own: Wishes = wishes.get(id) ?? { settings: new Map() };
  wishes.set(id, own);
  return own;
}

/** New cards start with the model that was chosen last. Few clips have the inputs for motion control. */
export function rememberUsual({ usual }: Round, model: Model | undefined) {
  if (model && !isMotionControlModel(model.id)) {
    usual.set('durations' in model ? 'Video' : 'Image', model);
  }
}

export const copyWishes = ({ model, settings }: Wishes): Wishes => ({
  model,
  settings: new Map(settings),
});

export const copyAllWishes = ({ wishes }: Round) =>
  new Map([...wishes].map(([id, own]) => [id, copyWishes(own)]));

/**
 * Remembers what the copy of a result was made from. A card that is at work tells that only of what it makes
 * now.
 */
export function copyMadeFrom({ madeFrom, sentWith }: Round, id: string, copy: string) {
  const count = madeFrom.get(id);
  if (count && !sentWith.has(id)) madeFrom.set(copy, count);
}

export const nameOf = ({ made }: Round, id: string) =>
  made.includes(id) ? `card ${made.indexOf(id) + 1}` : `“${id}”`;

/** The pictures and the clips on the canvas. */
export const listCards = async ({ window }: Round) =>
  (await window.listNodes()).filter(({ type }) => type === 'Image' || type === 'Video');

export const isAtWork = ({ status }: { status: string }) =>
  status === 'loading' || status === 'queued';
