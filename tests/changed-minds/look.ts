import { labelOfResolution } from '../../shared/catalog/resolution-labels.ts';
import { complain, copyAllWishes, nameOf, type Round, wishesFor } from './memory.ts';
import { findControl, isMenu, readValue, type SeenPanel } from './seen.ts';
import { recognizeModel } from './shown-order.ts';
import { describeOrder, describeSeen } from './story.ts';
import type { ListedNode } from './window.ts';

/** Looks at the window, and compares it with what was chosen. */
export async function look(round: Round) {
  const { window, knowledge, story, panels, moments, surroundings } = round;
  const [nodes, seen] = await Promise.all([window.listNodes(), window.look()]);
  for (const { id, type, resultUrl = '' } of nodes) {
    if (type === 'Video') knowledge.clips.set(id, resultUrl);
  }
  noteResults(round, nodes);
  const isThere = (id: string) => nodes.some((node) => node.id === id);
  round.given = round.given.filter(isThere);
  round.cards = round.made.filter(isThere);
  round.seen = seen;
  story.push(`   ${describeSeen(round.seen, knowledge)}`);
  // Whoever has read it closes it.
  if (round.seen.alerts.length > 0) await window.press('alert-close').catch(() => {});
  const { panel, steps } = round.seen;
  if (!panel) return;
  panels.set(panel.id, { panel, at: round.done });
  // What was ordered stays as it was, and the person was told before.
  if (isOrdered(panel)) return;
  await checkWishes(round, panel);
  checkMissingInputs(round, panel, nodes);
  checkShape(round, panel, nodes);
  moments.set(steps, {
    id: panel.id,
    shown: describeOrder(panel, knowledge),
    wishes: copyAllWishes(round),
    surroundings,
  });
}

/** Opens the panels of these cards, one after the other, and answers what they show. */
export async function readPanels(round: Round, ids: readonly string[]) {
  const shown = new Map<string, string>();
  for (const id of ids) {
    round.story.push(`   opens ${nameOf(round, id)}:`);
    await round.window.call('select', [id]);
    await look(round);
    const { panel } = round.seen;
    shown.set(id, panel ? describeOrder(panel, round.knowledge) : 'no panel');
  }
  return shown;
}

const isOrdered = ({ notice }: SeenPanel) =>
  /^(Waits in the queue|What you change now)| makes this one\./.test(notice);

/** Notes what went along with the orders that have brought a result. */
function noteResults({ sentWith, madeFrom }: Round, nodes: readonly ListedNode[]) {
  for (const { id, status } of nodes) {
    const count = sentWith.get(id);
    if (count === undefined || status === 'loading' || status === 'queued') continue;
    if (status === 'success') madeFrom.set(id, count);
    sentWith.delete(id);
  }
}

/** The inputs of a card that are still to be made. The window doesn't show them yet. */
function countAwaited(panel: SeenPanel, nodes: readonly ListedNode[]) {
  const { parentIds = [] } = nodes.find(({ id }) => id === panel.id) ?? {};
  return nodes.filter(
    ({ id, type, resultUrl }) => parentIds.includes(id) && type !== 'Text' && !resultUrl,
  ).length;
}

/** A card whose next result is made from less than the last one says so. */
function checkMissingInputs(round: Round, panel: SeenPanel, nodes: readonly ListedNode[]) {
  const { resultUrl } = nodes.find(({ id }) => id === panel.id) ?? {};
  const next = panel.inputs.length + panel.sounds.length + countAwaited(panel, nodes);
  const count = round.madeFrom.get(panel.id) ?? 0;
  if (!resultUrl || next >= count || panel.notice) return;
  complain(round, 'inputs are gone, unsaid', `${count} went along, and now ${next}`);
}

/** As long as nobody chooses a shape, a picture has that of the first one that it is made from. */
function checkShape(round: Round, panel: SeenPanel, nodes: readonly ListedNode[]) {
  // The next result may have the shape of the last one.
  if (nodes.find(({ id }) => id === panel.id)?.resultUrl) return;
  const [first] = panel.inputs;
  const photo = round.given.includes(first?.id ?? '') && /^(\w+) photo$/.exec(first!.id);
  const [width, height] = (findControl(panel, 'aspect-ratio')?.text ?? '').split(':').map(Number);
  if (round.isShapeChosen || !photo || !width || !height) return;
  if (panel.model.label.startsWith('Video') || countAwaited(panel, nodes) > 0) return;
  const shown = width > height ? 'wide' : width < height ? 'upright' : 'square';
  if (shown === photo[1] || (shown === 'upright' && photo[1] === 'phone')) return;
  complain(round, 'another shape', `${width}:${height} from the ${first!.id}`);
}

async function checkWishes(round: Round, panel: SeenPanel) {
  const { window, knowledge } = round;
  const { model: wished, settings } = wishesFor(round, panel.id);
  const model = recognizeModel(panel.model, knowledge);
  const { notice } = panel;
  // Nothing can be ordered with these inputs, whatever the settings are.
  if (/ doesn’t take (an input picture|several input pictures)\./.test(notice)) return;
  if (wished && model !== wished) {
    const told = `${wished.name} (${wished.provider}) was chosen`;
    if (!notice.includes(wished.name)) complain(round, 'another model, unsaid', told);
    if (model?.provider !== wished.provider && !/pays|charged/.test(notice)) {
      complain(round, 'another payer, unsaid', told);
    }
    if ((await window.listModels()).includes(wished.id)) {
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

export const isSame = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
