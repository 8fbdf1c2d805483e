/*
 * Checks the application menu and the context menu of texts as plain templates, without building
 * real menus. The templates are reduced to short strings or lists, so that order, separators and
 * differences between platforms can be compared at once. Clicks are made by calling the handlers
 * of the entries directly, with mocks in place of the page and the speller.
 */
import type { MenuItemConstructorOptions } from 'electron';
import { expect, test, vi } from 'vitest';
import { menuTemplate, textMenuTemplate } from './menu.ts';

// Vitest moves this above the imports, so `menu.ts` loads without a running Electron.
vi.mock('electron', () => ({ Menu: {} }));

const sendToPage = vi.fn();
const template = (platform: NodeJS.Platform, isDevelopmentRun = false) =>
  menuTemplate({
    platform,
    applicationName: 'Morlavex',
    isDevelopmentRun,
    resizeWindow: () => {},
    sendToPage,
  });

function menus(platform: NodeJS.Platform, isDevelopmentRun = false) {
  return template(platform, isDevelopmentRun).map(({ label, submenu }) => {
    if (!Array.isArray(submenu)) throw new Error(`${label} has no entries`);
    // A label wins over a role, and an entry with neither is shown as a dash, which stands for a
    // separator. That is why the output has `zoom` for the role on macOS but `Zoom` for the
    // labelled entry on Linux.
    const entries = submenu.map((item) => item.label ?? item.role ?? '-');
    return `${label}: ${entries.join(' ')}`;
  });
}

const shared = [
  'Edit: undo redo - cut copy paste selectAll',
  'View: Toggle Chat Toggle Theme API Providers - resetZoom zoomIn zoomOut - togglefullscreen',
];

test('the menus of each platform', () => {
  expect(menus('darwin')).toEqual([
    'Morlavex: about - services - hide hideOthers unhide - quit',
    'File: New Canvas Save - close',
    ...shared,
    'Window: 1080p - minimize zoom - front close',
    'Help: API Providers',
  ]);
  expect(menus('linux')).toEqual([
    'File: New Canvas Save - quit',
    ...shared,
    'Window: 1080p - minimize Zoom close',
    'Help: API Providers',
  ]);
  expect(menus('linux', true)).toContain(`${shared[1]} - reload forceReload toggleDevTools`);
});

// Goes through every entry of the Linux menus, so an action sent by an unexpected entry would show
// up as an extra row. The mock is cleared before each click, which ties an action to the entry
// that sent it. `1080p` and `Zoom` are left out, as the handlers get no window here.
test('what the page does is sent there', () => {
  const sent = template('linux').flatMap(({ submenu }) =>
    (submenu as MenuItemConstructorOptions[]).flatMap(({ label, accelerator, click }) => {
      sendToPage.mockClear();
      if (label !== '1080p' && label !== 'Zoom') click?.(undefined!, undefined, undefined!);
      return sendToPage.mock.calls.map(([action]) => [label, accelerator, action]);
    }),
  );
  // `API Providers` appears twice, under View with its shortcut and under Help without one, so the
  // shortcut is assigned once.
  expect(sent).toEqual([
    ['New Canvas', 'CmdOrCtrl+N', 'new-canvas'],
    ['Save', 'CmdOrCtrl+S', 'save-canvas'],
    ['Toggle Chat', 'CmdOrCtrl+Shift+C', 'toggle-chat'],
    ['Toggle Theme', 'Alt+CmdOrCtrl+T', 'toggle-theme'],
    ['API Providers', 'CmdOrCtrl+,', 'open-api-providers'],
    ['API Providers', undefined, 'open-api-providers'],
  ]);
});

test('a text has its menu, and a misspelled word what the dictionary knows', () => {
  const speller = { correct: vi.fn(), learn: vi.fn() };
  const field = { isEditable: true, selectionText: '', misspelledWord: '' };
  // Starts from an empty editable field, so each case names just what differs from it.
  const open = (text: Partial<Parameters<typeof textMenuTemplate>[0]>) =>
    textMenuTemplate({ ...field, dictionarySuggestions: [], ...text }, speller);
  const namesOf = (entries: MenuItemConstructorOptions[]) =>
    entries.map(({ label, role }) => label ?? role ?? '-').join(' ');
  const editing = 'undo redo - cut copy paste - selectAll';
  // Groups without entries must leave no separator behind: `copy` stands alone, and a text with
  // nothing to offer gives an empty template.
  expect(namesOf(open({}))).toBe(editing);
  expect(namesOf(open({ isEditable: false }))).toBe('');
  expect(namesOf(open({ isEditable: false, selectionText: 'fox' }))).toBe('copy');

  const spelling = open({ misspelledWord: 'foxx', dictionarySuggestions: ['fox'] });
  expect(namesOf(spelling)).toBe(`fox Add to Dictionary - ${editing}`);
  // Clicks all entries, the editing ones too, which have a role and need no handler. The counts
  // below then prove that the suggestion corrects without learning, and that learning takes the
  // word as it was written.
  for (const { click } of spelling) click?.(undefined!, undefined, undefined!);
  expect(speller.correct).toHaveBeenCalledExactlyOnceWith('fox');
  expect(speller.learn).toHaveBeenCalledExactlyOnceWith('foxx');
});
