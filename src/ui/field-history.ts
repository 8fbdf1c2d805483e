/**
 * The undo steps of one text field, a phrase each. The browser has only one history for the whole page,
 * so undo in one field could change another.
 */
interface FieldHistory {
  past: Snapshot[];
  future: Snapshot[];
  /** The field's content after the person's last input. Any other content was set by code. */
  written: Snapshot;
  last?: { kind: string; time: number };
}

interface Snapshot {
  text: string;
  start: number;
  end: number;
}

/** How to read and write an editable element that is no ordinary text field. */
interface RichField {
  read(): Snapshot;
  write(step: Snapshot): void;
}

type TextField = HTMLInputElement | HTMLTextAreaElement;
type Field = TextField | HTMLElement;
export type Direction = 'past' | 'future';

const histories = new WeakMap<Field, FieldHistory>();
const richFields = new WeakMap<EventTarget, RichField>();

/** Gives such an element an undo history. */
export const keepHistoryOf = (element: HTMLElement, field: RichField) =>
  richFields.set(element, field);

/** Deletes the history of an element, for example after its message was sent. */
export const forgetHistoryOf = (element: HTMLElement) => histories.delete(element);

/** A pause of this length begins a new phrase, and so does a punctuation mark. */
const PAUSE_MS = 1000;
const PHRASE_END = /[.,;:!?]\s$/;

/** Passwords must not be kept, and some types of fields don't report their cursor. */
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

/** Records the input in all text fields of the page. Returns the function that stops it. */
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
    // The browser's own undo, from a menu, might change another field.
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

/** A text that was set by code, such as a chosen name, is an undo step too. */
function noteWhatCameFromElsewhere(history: FieldHistory, now: Snapshot) {
  if (history.written.text === now.text) return;
  history.past.push(history.written);
  history.written = now;
  history.last = undefined;
}

/**
 * Another text may belong to something else, which the same field shows now. With `data-keeps-history` it is a
 * better wording of the same, and undo brings back the person's own.
 */
function forgetWhenReplaced({ target }: Event) {
  const field = fieldOf(target);
  if (field?.dataset.keepsHistory) return;
  const history = field && histories.get(field);
  if (history && history.written.text !== snapshotOf(field).text) histories.delete(field);
}

/** Undoes or redoes a phrase. Answers whether the field has a history. */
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

/** Sets the field's content and sends the event of a typed text, so that React and others notice. */
function write(field: Field, step: Snapshot) {
  const rich = richFields.get(field);
  if (rich) rich.write(step);
  else writeText(field as TextField, step);
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
}

function writeText(field: TextField, { text, start, end }: Snapshot) {
  // React replaces the `value` property of the element, so the original setter is used.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
  field.setSelectionRange(start, end);
}
