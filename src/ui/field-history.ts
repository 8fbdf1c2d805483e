/**
 * What was written in each text field, a phrase a step. The browser keeps one history for the whole
 * page: there, undo in one field takes back what was written in another.
 */
interface FieldHistory {
  past: Snapshot[];
  future: Snapshot[];
  /** What the person left in the field; any other text came from elsewhere. */
  written: Snapshot;
  last?: { kind: string; time: number };
}

interface Snapshot {
  text: string;
  start: number;
  end: number;
}

/** How a field that isn't the browser's own is read and written. */
export interface RichField {
  read(): Snapshot;
  write(step: Snapshot): void;
}

type TextField = HTMLInputElement | HTMLTextAreaElement;
type Field = TextField | HTMLElement;
export type Direction = 'past' | 'future';

const histories = new WeakMap<Field, FieldHistory>();
const richFields = new WeakMap<EventTarget, RichField>();

/** Gives the element a history like that of all other fields. */
export const keepHistoryOf = (element: HTMLElement, field: RichField) =>
  richFields.set(element, field);

/** What was written is gone for good, such as a message that was sent. */
export const forgetHistoryOf = (element: HTMLElement) => histories.delete(element);

/** Somebody who stops for that long begins a new phrase, as after a punctuation mark. */
const PAUSE_MS = 1000;
const PHRASE_END = /[.,;:!?]\s$/;

/** Secrets are kept nowhere, and some kinds of fields don't tell where their cursor is. */
const isTextField = (target: EventTarget | null): target is TextField =>
  (target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) &&
  target.type !== 'password' &&
  target.selectionStart !== null;

const fieldOf = (target: EventTarget | null): Field | undefined =>
  isTextField(target) || (target && richFields.has(target)) ? (target as Field) : undefined;

export const hasOwnHistory = (target: EventTarget | null) => fieldOf(target) !== undefined;

function snapshotOf(field: Field): Snapshot {
  const rich = richFields.get(field);
  if (rich) return rich.read();
  const { value, selectionStart, selectionEnd } = field as TextField;
  return { text: value, start: selectionStart ?? 0, end: selectionEnd ?? 0 };
}

/** Notes what is written in the page's fields; answers with the way to stop. */
export function keepFieldHistories() {
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener('beforeinput', beforeInput, options);
  document.addEventListener('input', afterInput, options);
  document.addEventListener('focusin', forgetWhenReplaced, options);
  return () => listening.abort();
}

function beforeInput(event: InputEvent) {
  if (event.inputType === 'historyUndo' || event.inputType === 'historyRedo') {
    // A menu asks for the browser's own undo, which may mean any field.
    event.preventDefault();
    travelInField(document.activeElement, event.inputType === 'historyUndo' ? 'past' : 'future');
    return;
  }
  const field = fieldOf(event.target);
  if (!field) return;
  const now = snapshotOf(field);
  const history = histories.get(field) ?? { past: [], future: [], written: now };
  histories.set(field, history);
  noteWhatCameFromElsewhere(history, now);
  const { written, last } = history;
  const isSamePhrase =
    last?.kind === event.inputType &&
    event.timeStamp - last.time < PAUSE_MS &&
    now.start === now.end &&
    now.start === written.start &&
    !PHRASE_END.test(now.text.slice(0, now.start));
  if (!isSamePhrase) history.past.push(now);
  history.future = [];
  history.last = { kind: event.inputType, time: event.timeStamp };
}

function afterInput({ target }: Event) {
  const field = fieldOf(target);
  const history = field && histories.get(field);
  if (history) history.written = snapshotOf(field);
}

/** A name that was chosen from a list is a step as well. */
function noteWhatCameFromElsewhere(history: FieldHistory, now: Snapshot) {
  if (history.written.text === now.text) return;
  history.past.push(history.written);
  history.written = now;
  history.last = undefined;
}

function forgetWhenReplaced({ target }: Event) {
  const field = fieldOf(target);
  const history = field && histories.get(field);
  if (history && history.written.text !== snapshotOf(field).text) histories.delete(field);
}

/** Takes a phrase back, or brings it again. Answers whether the field has ever been written in. */
export function travelInField(target: EventTarget | null, direction: Direction) {
  const field = fieldOf(target);
  const history = field && histories.get(field);
  if (!history) return false;
  const now = snapshotOf(field);
  noteWhatCameFromElsewhere(history, now);
  const step = history[direction].pop();
  if (!step) return true;
  history[direction === 'past' ? 'future' : 'past'].push(now);
  history.last = undefined;
  write(field, step);
  return true;
}

/** As if it had been typed, so that whoever listens to the field hears of it. */
function write(field: Field, step: Snapshot) {
  const rich = richFields.get(field);
  if (rich) rich.write(step);
  else writeText(field as TextField, step);
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

function writeText(field: TextField, { text, start, end }: Snapshot) {
  // React watches the element's own property.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
  field.setSelectionRange(start, end);
}
