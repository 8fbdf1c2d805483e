import {
  findControl,
  isMenu,
  readValue,
  type Seen,
  type SeenModel,
  type SeenPanel,
} from './seen.ts';
import type { Knowledge } from './shown-order.ts';

/** A text without its media, which would fill pages. All pictures end alike, so what tells them apart is before that. */
export const shorten = (text: string) =>
  text
    .replace(/data:[\w/]+;base64,[\w+/=]+/g, (data) => `[${data.slice(-34, -20)}]`)
    .replace(/[\w+/]{200,}=*/g, (data) => `[${data.slice(-34, -20)}]`)
    .slice(0, 1500);

const nameModel = (model: SeenModel, { marks }: Knowledge) =>
  `${model.name} (${marks.get(model.mark) ?? 'nobody knows who is paid'})`;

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
    ...(panel.sounds.length > 0 ? [`with ${panel.sounds.join(', ')}`] : []),
  ].join(', ');

/** What the window shows, in a line of the story. */
export function describeSeen({ panel, selection, alerts }: Seen, knowledge: Knowledge) {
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
