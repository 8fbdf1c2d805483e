import { Menu, type MenuItemConstructorOptions } from 'electron';

interface MenuContext {
  platform: NodeJS.Platform;
  applicationName: string;
  isDevelopmentRun: boolean;
  resizeWindow(width: number, height: number): void;
}

export const buildApplicationMenu = (context: MenuContext) =>
  Menu.buildFromTemplate(menuTemplate(context));

export function menuTemplate(context: MenuContext): MenuItemConstructorOptions[] {
  const isMac = context.platform === 'darwin';
  const separator = { type: 'separator' } as const;
  const roles = (...names: (MenuItemConstructorOptions['role'] | '-')[]) =>
    names.map((role) => (role === '-' ? separator : { role }));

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
    { label: 'File', submenu: roles(isMac ? 'close' : 'quit') },
    {
      label: 'Edit',
      submenu: roles('undo', 'redo', '-', 'cut', 'copy', 'paste', 'selectAll'),
    },
    {
      label: 'View',
      submenu: roles(
        'resetZoom',
        'zoomIn',
        'zoomOut',
        '-',
        'togglefullscreen',
        ...(context.isDevelopmentRun
          ? (['-', 'reload', 'forceReload', 'toggleDevTools'] as const)
          : []),
      ),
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
  ];
}

// The platform's own entry does nothing outside macOS.
const zoom: MenuItemConstructorOptions = {
  label: 'Zoom',
  click: (_item, window) => (window?.isMaximized() ? window.unmaximize() : window?.maximize()),
};
