import { expect, test, vi } from 'vitest';
import { menuTemplate } from './menu.ts';

vi.mock('electron', () => ({ Menu: {} }));

function menus(platform: NodeJS.Platform, isDevelopmentRun = false) {
  const template = menuTemplate({
    platform,
    applicationName: 'Morlavex',
    isDevelopmentRun,
    resizeWindow: () => {},
  });
  return template.map(({ label, submenu }) => {
    if (!Array.isArray(submenu)) throw new Error(`${label} has no entries`);
    const entries = submenu.map((item) => item.label ?? item.role ?? '-');
    return `${label}: ${entries.join(' ')}`;
  });
}

const shared = [
  'Edit: undo redo - cut copy paste selectAll',
  'View: resetZoom zoomIn zoomOut - togglefullscreen',
];

test('the menus of each platform', () => {
  expect(menus('darwin')).toEqual([
    'Morlavex: about - services - hide hideOthers unhide - quit',
    'File: close',
    ...shared,
    'Window: 1080p - minimize zoom - front close',
  ]);
  expect(menus('linux')).toEqual(['File: quit', ...shared, 'Window: 1080p - minimize Zoom close']);
  expect(menus('linux', true)).toContain(`${shared[1]} - reload forceReload toggleDevTools`);
});
