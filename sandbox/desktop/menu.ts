/*
 * Builds application menus from Electron's templates and connects their shortcuts to the page.
 * `menuShortcuts` numbers the items of the current menu, and `clickMenuItem` takes such a number
 * back and runs the item. Both count through `allItems`, so a number holds only as long as the
 * menu stays the same. Roles supply the default shortcut and action of an item.
 */
import type { MenuItemConstructorOptions } from 'electron';
import { pageShortcutOf } from './accelerators.ts';
import { app } from './app.ts';
import type { BrowserWindow } from './browser-window.ts';
import { openWindows } from './open-windows.ts';
import { failOnUnknownParts, refuseUnknownKeys } from './strict.ts';

interface Role {
  accelerator?: string;
  /** What the item does. A role without it is a shortcut that the browser handles itself. */
  run?(window: BrowserWindow | undefined): void;
}

const isMac = process.platform === 'darwin';
/**
 * Roles with this action count as handled by the menu, so a shortcut given to them isn't left to
 * the browser.
 */
const nothing = () => {};

/**
 * The keys are in lower case because `MenuItem` converts a role before it looks it up: `selectAll`
 * finds `selectall`.
 */
const roles: Record<string, Role> = {
  undo: { accelerator: 'CmdOrCtrl+Z' },
  redo: { accelerator: process.platform === 'win32' ? 'Ctrl+Y' : 'Shift+CmdOrCtrl+Z' },
  cut: { accelerator: 'CmdOrCtrl+X' },
  copy: { accelerator: 'CmdOrCtrl+C' },
  paste: { accelerator: 'CmdOrCtrl+V' },
  selectall: { accelerator: 'CmdOrCtrl+A' },
  resetzoom: { accelerator: 'CmdOrCtrl+0' },
  zoomin: { accelerator: 'CmdOrCtrl+Plus' },
  zoomout: { accelerator: 'CmdOrCtrl+-' },
  toggledevtools: { accelerator: isMac ? 'Alt+Command+I' : 'Ctrl+Shift+I' },
  reload: { accelerator: 'CmdOrCtrl+R', run: (window) => window?.webContents.reload() },
  forcereload: {
    accelerator: 'Shift+CmdOrCtrl+R',
    run: (window) => window?.webContents.reloadIgnoringCache(),
  },
  togglefullscreen: {
    accelerator: isMac ? 'Control+Command+F' : 'F11',
    run: (window) => window?.setFullScreen(!window.isFullScreen()),
  },
  minimize: { accelerator: 'CmdOrCtrl+M', run: (window) => window?.minimize() },
  close: { accelerator: 'CmdOrCtrl+W', run: (window) => window?.close() },
  quit: {
    ...(process.platform !== 'win32' && { accelerator: 'CmdOrCtrl+Q' }),
    run: () => app.quit(),
  },
  about: { run: nothing },
  services: { run: nothing },
  hide: { run: nothing },
  hideothers: { run: nothing },
  unhide: { run: nothing },
  zoom: { run: nothing },
  front: { run: nothing },
};

const known = [
  'label',
  'role',
  'type',
  'accelerator',
  'click',
  'submenu',
  'enabled',
  'visible',
  'id',
];

class MenuItem {
  readonly label: string;
  readonly role: string | undefined;
  readonly type: string;
  readonly accelerator: string | undefined;
  readonly submenu: Menu | undefined;
  readonly id: string | undefined;
  enabled: boolean;
  visible: boolean;
  readonly click: (window: BrowserWindow | undefined) => void;

  constructor(options: MenuItemConstructorOptions) {
    refuseUnknownKeys('MenuItem', options, known);
    const role = options.role && roles[options.role.toLowerCase()];
    if (options.role && !role)
      throw new Error(`The role "${options.role}" is not built in sandbox/desktop`);
    this.label = options.label ?? options.role ?? '';
    this.role = options.role?.toLowerCase();
    this.type = options.type ?? (options.submenu ? 'submenu' : 'normal');
    this.id = options.id;
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    // An accelerator in the template goes before the one of the role.
    this.accelerator = options.accelerator ?? (role || undefined)?.accelerator;
    // An array is built into a menu here, which recurses for deeper levels. A finished `Menu` is
    // used as it is.
    this.submenu = Array.isArray(options.submenu)
      ? Menu.buildFromTemplate(options.submenu)
      : (options.submenu as Menu | undefined);
    // A role goes before the template's own `click`, which is then never called. For a role
    // without `run`, a click does nothing.
    this.click = (window) => {
      if (role) role.run?.(window);
      else options.click?.(this as never, window as never, {});
    };
  }

  /**
   * An item without a role is never left to the browser, even if it has no `click`.
   */
  get isLeftToBrowser() {
    return this.role !== undefined && !roles[this.role]?.run;
  }
}

let applicationMenu: Menu | null = null;

export class Menu {
  readonly items: MenuItem[] = [];

  static buildFromTemplate(template: MenuItemConstructorOptions[]) {
    const menu = new Menu();
    for (const options of template) menu.items.push(new MenuItem(options));
    return failOnUnknownParts('Menu', menu);
  }

  static setApplicationMenu(menu: Menu | null) {
    applicationMenu = menu;
    // The numbers that windows hold belong to the former menu, so they are renewed, and only after
    // `applicationMenu` has changed.
    for (const window of openWindows) window.webContents.showShortcuts();
  }

  static getApplicationMenu = () => applicationMenu;
}

/**
 * Lists each item before those of its submenu. With File (Open, Quit) and Edit, the numbers are
 * File 0, Open 1, Quit 2 and Edit 3.
 */
const allItems = (menu: Menu | null): MenuItem[] =>
  menu?.items.flatMap((item) => [item, ...allItems(item.submenu ?? null)]) ?? [];

/**
 * The number of the menu item for each shortcut, or "native" when the browser handles the shortcut
 * itself.
 */
export function menuShortcuts() {
  const shortcuts: Record<string, number | 'native'> = {};
  allItems(applicationMenu).forEach((item, index) => {
    const keys = item.accelerator && pageShortcutOf(item.accelerator);
    // Skipped items still use up a number, as `index` counts the whole list. Otherwise
    // `clickMenuItem` would hit the wrong item.
    if (!keys || !item.enabled) return;
    // When two items share a shortcut, the first one keeps it. `??=` also preserves the number 0,
    // which `||=` would overwrite.
    shortcuts[keys] ??= item.isLeftToBrowser ? 'native' : index;
  });
  return shortcuts;
}

export const clickMenuItem = (index: number, window: BrowserWindow) =>
  allItems(applicationMenu)[index]?.click(window);
