/*
 * Builds the application menu and the right-click menu for text as Electron templates. An entry
 * carries either a role, which Electron carries out itself, or a click that calls back into the
 * context or speller handed in by the caller. The application template is turned into a Menu here,
 * while the text template is returned as plain data for the caller to build and show.
 */
import { type ContextMenuParams, Menu, type MenuItemConstructorOptions } from 'electron';
import type { MenuAction } from '../shared/page-bridge.ts';

interface MenuContext {
  platform: NodeJS.Platform;
  applicationName: string;
  isDevelopmentRun: boolean;
  resizeWindow(width: number, height: number): void;
  sendToPage(action: MenuAction): void;
}

export const buildApplicationMenu = (context: MenuContext) =>
  Menu.buildFromTemplate(menuTemplate(context));

const separator = { type: 'separator' } as const;
/**
 * Turns names into entries and "-" into a line: roles('undo', '-', 'cut') gives the undo entry, a
 * separator and the cut entry.
 */
const roles = (...names: (MenuItemConstructorOptions['role'] | '-')[]) =>
  names.map((role) => (role === '-' ? separator : { role }));

type PressedText = Pick<
  ContextMenuParams,
  'isEditable' | 'selectionText' | 'misspelledWord' | 'dictionarySuggestions'
>;

interface Speller {
  correct(word: string): void;
  learn(word: string): void;
}

/** The right-click menu for text, used where the page has no menu of its own. */
export function textMenuTemplate(
  { isEditable, selectionText, misspelledWord, dictionarySuggestions }: PressedText,
  speller: Speller,
): MenuItemConstructorOptions[] {
  // Text that can't be edited can only be copied, and only if some is selected. The empty list
  // means that there is nothing to show.
  if (!isEditable) return selectionText ? roles('copy') : [];
  // Without a misspelled word this is falsy, and the spread below adds nothing. With two
  // suggestions it gives four items: both words, the dictionary entry and a separator.
  const spelling = misspelledWord && [
    ...dictionarySuggestions.map((word) => ({ label: word, click: () => speller.correct(word) })),
    { label: 'Add to Dictionary', click: () => speller.learn(misspelledWord) },
    separator,
  ];
  return [
    ...(spelling || []),
    ...roles('undo', 'redo', '-', 'cut', 'copy', 'paste', '-', 'selectAll'),
  ];
}

export function menuTemplate(context: MenuContext): MenuItemConstructorOptions[] {
  // On macOS, "quit" belongs to the application's own menu in front, so File ends with "close"
  // there and with "quit" elsewhere.
  const isMac = context.platform === 'darwin';
  // The accelerator key is left out altogether when none is given. The entry under Help uses this,
  // since the same action already has its shortcut under View.
  const pageEntry = (label: string, action: MenuAction, accelerator?: string) => ({
    label,
    ...(accelerator && { accelerator }),
    click: () => context.sendToPage(action),
  });

  return [
    ...(isMac
      ? [
          {
            label: context.applicationName,
            submenu: roles(
              'about',
              '-',
              'services',
              '-',
              'hide',
              'hideOthers',
              'unhide',
              '-',
              'quit',
            ),
          },
        ]
      : []),
    {
      label: 'File',
      submenu: [
        pageEntry('New Canvas', 'new-canvas', 'CmdOrCtrl+N'),
        pageEntry('Save', 'save-canvas', 'CmdOrCtrl+S'),
        ...roles('-', isMac ? 'close' : 'quit'),
      ],
    },
    {
      label: 'Edit',
      submenu: roles('undo', 'redo', '-', 'cut', 'copy', 'paste', 'selectAll'),
    },
    {
      label: 'View',
      submenu: [
        pageEntry('Toggle Chat', 'toggle-chat', 'CmdOrCtrl+Shift+C'),
        pageEntry('Toggle Theme', 'toggle-theme', 'Alt+CmdOrCtrl+T'),
        pageEntry('API Providers', 'open-api-providers', 'CmdOrCtrl+,'),
        ...roles('-', 'resetZoom', 'zoomIn', 'zoomOut', '-', 'togglefullscreen'),
        ...(context.isDevelopmentRun ? roles('-', 'reload', 'forceReload', 'toggleDevTools') : []),
      ],
    },
    {
      label: 'Window',
      submenu: [
        {
          label: '1080p',
          accelerator: 'CmdOrCtrl+Shift+0',
          click: () => context.resizeWindow(1920, 1080),
        },
        ...roles('-', 'minimize'),
        ...(isMac ? roles('zoom', '-', 'front', 'close') : [zoom, ...roles('close')]),
      ],
    },
    { label: 'Help', submenu: [pageEntry('API Providers', 'open-api-providers')] },
  ];
}

// Electron's own "zoom" entry works only on macOS.
const zoom: MenuItemConstructorOptions = {
  label: 'Zoom',
  // The window is undefined when the menu is used while no window has the focus. The check then
  // counts as not maximized, and the optional call to maximize does nothing.
  click: (_item, window) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
};
