/*
 * Names and pictures the theme that a click would lead to, not the current one. The entry is
 * disabled while the theme is dark, so it is offered only for going from light to dark.
 */
import { Moon, Sun } from 'lucide-react';
import { resolveCanvasTheme, toggleCanvasTheme, useAppearance } from '../../ui/appearance.ts';
import { MenuItem } from '../../ui/menu-button.tsx';

/** Switches between the dark and the light theme. */
export function ThemeEntry({ close }: { close(): void }) {
  const isDark = resolveCanvasTheme(useAppearance('theme')) === 'dark';
  return (
    <MenuItem
      testId="topbar-settings-theme"
      icon={isDark ? <Sun size={15} /> : <Moon size={15} />}
      scramble="slow"
      disabled={isDark}
      title={isDark ? 'Coming soon' : 'Switch to dark mode'}
      onClick={() => {
        toggleCanvasTheme();
        close();
      }}
    >
      {isDark ? 'Light Mode' : 'Dark Mode'}
    </MenuItem>
  );
}
