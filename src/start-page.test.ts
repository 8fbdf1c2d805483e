/*
 * Runs the inline script of the start page by itself, against a faked document, media query and
 * storage. Each case gives a stored setting and a system preference, and reads the theme back from
 * the root element.
 */
import { afterEach, expect, test, vi } from 'vitest';
import startPage from '../index.html?raw';

/**
 * Takes the first script tag without attributes, so an inline script placed before it in the page
 * would be tested instead.
 */
const [applyTheme] = [...startPage.matchAll(/<script>([\s\S]*?)<\/script>/g)].map(
  ([, code]) => code!,
);

afterEach(() => void vi.unstubAllGlobals());

function themeFor(stored: string | Error | null, prefersDark: boolean) {
  const root = {
    setAttribute: vi.fn(),
    classList: { toggle: vi.fn() },
    style: { colorScheme: '' },
  };
  vi.stubGlobal('document', { documentElement: root });
  vi.stubGlobal('matchMedia', () => ({ matches: prefersDark }));
  vi.stubGlobal('localStorage', {
    getItem() {
      if (stored instanceof Error) throw stored;
      return stored;
    },
  });
  // Code built this way runs in the global scope, where it finds the stubbed globals.
  new Function(applyTheme!)();
  const theme = root.style.colorScheme;
  expect(root.setAttribute).toHaveBeenCalledWith('data-canvas-theme', theme);
  expect(root.classList.toggle).toHaveBeenCalledWith('dark', theme === 'dark');
  return theme;
}

// The last four cases prefer light yet expect dark: an unknown, unreadable or missing setting
// falls back to dark, not to the system's preference.
test.each([
  { stored: '{"theme":"light"}', prefersDark: true, theme: 'light' },
  { stored: '{"theme":"system"}', prefersDark: true, theme: 'dark' },
  { stored: '{"theme":"system"}', prefersDark: false, theme: 'light' },
  { stored: '{"theme":"blue"}', prefersDark: false, theme: 'dark' },
  { stored: 'nonsense', prefersDark: false, theme: 'dark' },
  { stored: null, prefersDark: false, theme: 'dark' },
  { stored: new Error('no access'), prefersDark: false, theme: 'dark' },
])('the first paint with $stored is $theme', ({ stored, prefersDark, theme }) => {
  expect(themeFor(stored, prefersDark)).toBe(theme);
});
