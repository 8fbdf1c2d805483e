import { labelOfResolution } from '../../shared/catalog/resolution-labels.ts';
import type { Random } from '../kit/random.ts';
import {
  findControl,
  isMenu,
  readValue,
  type Seen,
  type SeenModel,
  type SeenPanel,
} from './seen.ts';
import {
  INPUT_FIELDS,
  type Knowledge,
  type Model,
  readShownOrder,
  recognizeModel,
} from './shown-order.ts';
import type { PlayedWindow, SentOrder } from './window.ts';

/** What a person has chosen for a card, and expects to get back. */
export interface Wishes {
  model?: Model;
  /** The values of controls, by their names. */
  settings: Map<string, string>;
}

/** A card that was to be generated. */
interface Asked {
  /** What its panel showed then, or when it was last open. Undefined if that is no longer known. */
  panel?: SeenPanel;
  /** Its panel was open, so nothing else may be ordered. */
  isOpen: boolean;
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
  /** The media and the texts on the canvas before the person begins. */
  given: readonly string[];
  /** The cards that the person has made, and those of them that are there now. */
  made: string[];
  cards: string[];
  keys: ReadonlySet<string>;
  off: ReadonlySet<string>;
  seen: Seen;
  wishes: Map<string, Wishes>;
  panels: Map<string, SeenPanel>;
  asked: Map<string, Asked>;
  /** What was seen, by the number of steps that undo can take back. */
  moments: Map<number, Moment>;
  /** The number of steps that undo can take back now. */
  steps: number;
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

const copyWishes = (wishes: Round['wishes']) =>
  new Map(
    [...wishes].map(([id, { model, settings }]) => [id, { model, settings: new Map(settings) }]),
  );

/** Looks at the window, and compares it with what was chosen. */
export async function look(round: Round) {
  const { window, knowledge, story, panels, moments, surroundings } = round;
  for (const { id, resultUrl = '' } of await window.nodesOf('Video')) {
    knowledge.clips.set(id, resultUrl);
  }
  const there = (await listCards(round)).map(({ id }) => id);
  round.cards = round.made.filter((id) => there.includes(id));
  round.seen = await window.look();
  story.push(`   ${describeSeen(round.seen, knowledge)}`);
  round.steps = await window.call<number>('countSteps');
  const { panel } = round.seen;
  if (!panel) return;
  panels.set(panel.id, panel);
  // What was ordered stays as it was, and the person was told before.
  if (isOrdered(panel)) return;
  await checkWishes(round, panel);
  moments.set(round.steps, {
    id: panel.id,
    shown: describeOrder(panel, knowledge),
    wishes: copyWishes(round.wishes),
    surroundings,
  });
}

const isOrdered = ({ notice }: SeenPanel) =>
  /^(Waits in the queue|What you change now)| makes this one\./.test(notice);

async function checkWishes(round: Round, panel: SeenPanel) {
  const { window, knowledge } = round;
  const { model: wished, settings } = wishesFor(round, panel.id);
  const model = recognizeModel(panel.model, knowledge);
  const { notice } = panel;
  if (wished && model !== wished) {
    const told = `${wished.name} (${wished.provider}) was chosen`;
    if (!notice.includes(wished.name)) complain(round, 'another model, unsaid', told);
    if (model?.provider !== wished.provider && !/pays|charged/.test(notice)) {
      complain(round, 'another payer, unsaid', told);
    }
    if ((await listModels(window)).includes(wished.id)) {
      complain(round, 'the model stays away', `${told}, and is offered`);
    }
  }
  for (const [testId, wish] of settings) {
    // Whoever leaves the shape to the model gets one from a model that asks for it.
    if (wish === 'Auto' || wish === 'Adaptive') continue;
    const control = panel.controls.find((one) => one.testId === testId);
    if (!control || control.isLocked || isSame(readValue(control), wish)) continue;
    // The same size, which this model calls by another name.
    if (model && labelOfResolution(model.id, wish) === readValue(control)) continue;
    const told = `${testId} shows ${readValue(control)}, ${wish} was chosen`;
    if (!isMenu(control)) {
      complain(round, 'a choice stays away', told);
      continue;
    }
    const options = await window.open(testId);
    await window.closeMenus();
    if (options.some(({ text }) => text === wish)) {
      complain(round, 'a choice stays away', `${told}, and is offered`);
    }
    if (!notice.includes(wish.replace(/^x|s$/g, '')))
      complain(round, 'another setting, unsaid', told);
  }
}

const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

async function listModels(window: PlayedWindow) {
  const ids: string[] = [];
  for (const { testId } of await window.open('node-model-picker')) {
    if (!testId.startsWith('model-picker-provider-')) continue;
    for (const option of await window.open(testId)) {
      ids.push(option.testId.replace(/^model-picker-option-[^-]+-/, ''));
    }
  }
  await window.closeMenus();
  return ids;
}

/** Notes what the person expects for a card that is to be generated. */
export async function expectOrder(round: Round, id: string, isOpen = true) {
  const panel = isOpen ? round.seen.panel : round.panels.get(id);
  const all = await listCards(round);
  const parents = all.find((node) => node.id === id)?.parentIds ?? [];
  const missing = all.filter((node) => parents.includes(node.id) && !node.resultUrl);
  round.asked.set(id, { panel, isOpen, isEarly: missing.length > 0 });
  // What a card is made from is made first.
  for (const node of missing)
    if (!round.asked.has(node.id)) await expectOrder(round, node.id, false);
}

/** Compares what has gone out with what the window has shown. */
export async function checkOrders(round: Round) {
  const sent = Map.groupBy(round.window.takeSent(), ({ request }) => String(request.nodeId));
  if (sent.size > 0) round.surroundings += 1;
  for (const [id, orders] of sent) {
    const asked = round.asked.get(id);
    if (!asked) {
      complain(round, 'nobody asked', `${nameOf(round, id)} is ordered`);
      continue;
    }
    round.asked.delete(id);
    if (asked.panel) await compareOrders(round, id, { ...asked, panel: asked.panel }, orders);
  }
}

async function compareOrders(
  round: Round,
  id: string,
  asked: Required<Asked>,
  orders: readonly SentOrder[],
) {
  const { window, knowledge, story } = round;
  const shown = readShownOrder(asked.panel, knowledge);
  const wanted = Number(shown.variations ?? 1);
  const ordered = orders.reduce((sum, { request }) => sum + Number(request.variations ?? 1), 0);
  if (ordered !== wanted) complain(round, 'another number', `${ordered} in place of ${wanted}`);
  for (const order of orders) {
    const { request, told, refusal } = order;
    story.push(
      `   ${told ? 'ordered' : 'refused before it cost anything'}: ${nameOf(round, id)}${refusal ? `: ${short(refusal)}` : ''}`,
    );
    if (order.isRefusedByService) {
      complain(round, 'refused by the service', short(`${refusal}`));
      continue;
    }
    if (!asked.isOpen) {
      await compareWithMemory(round, id, shown, request);
      continue;
    }
    const same = [
      'nodeId',
      'workflowId',
      'runId',
      'jobId',
      ...(request.variations ? ['variations'] : []),
    ];
    const given = asked.isEarly ? [...same, ...INPUT_FIELDS] : same;
    const asShown = { ...shown, ...Object.fromEntries(given.map((name) => [name, request[name]])) };
    const expected = await window.capture(asShown);
    if (told === expected.told && (told || refusal === expected.refusal)) continue;
    if (!told && refusal?.includes('FFmpeg is not installed')) continue;
    complain(
      round,
      'another order',
      `\n      the service got  ${short(told || `${refusal}`)}\n      the window showed ${short(expected.told || `${expected.refusal}`)}\n      request ${short(JSON.stringify(request))}\n      shown   ${short(JSON.stringify(asShown))}`,
    );
  }
}

/** The settings of an order, by the controls that choose them. */
const CHOSEN_BY: Record<string, string> = {
  'node-aspect-ratio': 'aspectRatio',
  'node-resolution': 'resolution',
  'node-duration': 'duration',
};

/** Whoever generates several cards knows what they have chosen, and each panel as they saw it last. */
async function compareWithMemory(
  round: Round,
  id: string,
  shown: Record<string, unknown>,
  request: Record<string, unknown>,
) {
  const { alerts } = await round.window.look();
  const { model, settings } = wishesFor(round, id);
  const field = 'videoModel' in request ? 'videoModel' : 'imageModel';
  const known: Record<string, unknown> = {
    prompt: shown.prompt,
    [field]: model?.id ?? shown[field],
  };
  for (const [testId, wish] of settings) {
    const name = CHOSEN_BY[testId];
    if (name) known[name] = wish.replace(/(?<=\d)s$/, '');
  }
  for (const [name, wish] of Object.entries(known)) {
    const sent = String(request[name] ?? wish);
    // The panel has shown what takes its place, or that the inputs decide it.
    const isKnown = !(name in shown) || isSame(sent, String(shown[name]));
    if (isKnown || isSame(sent, String(wish)) || alerts.some((alert) => alert.includes(sent)))
      continue;
    complain(round, `several: another ${name}, unsaid`, `${sent} in place of ${wish}`);
  }
}

export const nameOf = ({ made }: Round, id: string) =>
  made.includes(id) ? `card ${made.indexOf(id) + 1}` : `“${id}”`;

export const listCards = async ({ window }: Round) => [
  ...(await window.nodesOf('Image')),
  ...(await window.nodesOf('Video')),
];

const short = (text: string) =>
  text
    .replace(/data:[\w/]+;base64,[\w+/=]+/g, (data) => `[${data.slice(-14)}]`)
    .replace(/[\w+/]{200,}=*/g, (data) => `[${data.slice(-14)}]`)
    .slice(0, 1500);

export function nameModel(model: SeenModel, { marks }: Knowledge) {
  return `${model.name} (${marks.get(model.mark) ?? 'nobody knows who is paid'})`;
}

/** What a panel shows of the order. */
export const describeOrder = (panel: SeenPanel, knowledge: Knowledge) =>
  [
    nameModel(panel.model, knowledge),
    ...panel.controls
      .filter(
        (control) => isMenu(control) || control.isLocked || control.testId.endsWith('-toggle'),
      )
      .map((control) => {
        const name = control.testId.replace(/^node-|-toggle$/g, '');
        if (isMenu(control)) return control.isLocked ? `${control.text} (locked)` : control.text;
        return `${name} ${readValue(control)}`;
      }),
    `“${[...panel.texts, panel.words].join(' + ')}”`,
    ...(panel.inputs.length > 0
      ? [`from ${panel.inputs.map(({ label, id }) => `${label} ${id}`).join(', ')}`]
      : []),
    ...(panel.sounds ? [`${panel.sounds} sounds`] : []),
  ].join(', ');

/** What the window shows, in a line of the story. */
function describeSeen({ panel, selection, alerts }: Seen, knowledge: Knowledge) {
  const told = alerts.map((alert) => `alert “${alert}”`);
  if (!panel) {
    const common = selection && `several cards: ${nameModel(selection, knowledge)}`;
    return [common ?? 'no panel', ...told].join(', ');
  }
  return [
    describeOrder(panel, knowledge),
    ...(panel.notice ? [`notice “${panel.notice}”`] : []),
    ...(panel.error ? [`error “${panel.error}”`] : []),
    ...(findControl(panel, 'generate-button') ? [] : ['no Generate']),
    ...told,
  ].join(', ');
}
