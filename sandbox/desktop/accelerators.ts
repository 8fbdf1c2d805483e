/**
 * Translates accelerators into the names that the page uses for key presses, with one table for
 * modifiers and one for keys. The keys of both tables are in lower case, because parts are lowered
 * before the lookup. What a modifier becomes depends on the platform.
 */
const modifiers: Record<string, string> = {
  commandorcontrol: 'Ctrl',
  cmdorctrl: 'Ctrl',
  command: process.platform === 'darwin' ? 'Ctrl' : '',
  cmd: process.platform === 'darwin' ? 'Ctrl' : '',
  control: process.platform === 'darwin' ? 'Control' : 'Ctrl',
  ctrl: process.platform === 'darwin' ? 'Control' : 'Ctrl',
  alt: 'Alt',
  option: 'Alt',
  shift: 'Shift',
  super: process.platform === 'darwin' ? 'Ctrl' : 'Super',
  meta: process.platform === 'darwin' ? 'Ctrl' : 'Super',
};

const codes: Record<string, string> = {
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  ';': 'Semicolon',
  "'": 'Quote',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  '\\': 'Backslash',
  '`': 'Backquote',
  '-': 'Minus',
  '=': 'Equal',
  plus: 'Equal',
  space: 'Space',
  tab: 'Tab',
  enter: 'Enter',
  return: 'Enter',
  esc: 'Escape',
  escape: 'Escape',
  delete: 'Delete',
  backspace: 'Backspace',
  up: 'ArrowUp',
  down: 'ArrowDown',
  left: 'ArrowLeft',
  right: 'ArrowRight',
};

/**
 * The result lists modifiers in this order, once each, so "Shift+CmdOrCtrl+C" also becomes
 * "Ctrl+Shift+KeyC".
 */
const order = ['Ctrl', 'Control', 'Super', 'Alt', 'Shift'];

/**
 * Converts an accelerator like "CmdOrCtrl+Shift+C" to the key names that the page uses:
 * "Ctrl+Shift+KeyC".
 */
export function pageShortcutOf(accelerator: string) {
  const parts = accelerator.split('+');
  // The plus key must be written as "Plus": splitting "Ctrl++" leaves an empty key, which throws
  // below.
  const key = parts.pop() ?? '';
  const held = parts.map((part) => modifiers[part.toLowerCase()]);
  const code = codeOf(key);
  // Unknown names are checked first, so a misspelled accelerator throws on every platform, also
  // where a valid one would give undefined.
  if (!code || held.some((name) => name === undefined)) {
    throw new TypeError(`Unknown accelerator: ${accelerator}`);
  }
  if (held.includes('')) return undefined;
  return [...order.filter((name) => held.includes(name)), code].join('+');
}

function codeOf(key: string) {
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  if (/^\d$/.test(key)) return `Digit${key}`;
  if (/^f\d{1,2}$/i.test(key)) return key.toUpperCase();
  return codes[key.toLowerCase()];
}
