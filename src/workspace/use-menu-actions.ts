import { useEffect, useEffectEvent } from 'react';
import type { MenuAction } from '../../shared/page-bridge.ts';
import { openApiProviders } from '../screens/api-providers/open-state.ts';
import { toggleCanvasTheme } from '../ui/appearance.ts';
import { toggleAssistant, useOpenView } from '../ui/open-view.ts';
import { project } from '../workflow/index.ts';

/**
 * The menu's own keys, for a browser, which has no such menu. Left alone, it would keep the page's file
 * instead of the project.
 */
const BROWSER_KEYS: Partial<Record<string, MenuAction>> = {
  s: 'save-canvas',
  'shift+c': 'toggle-chat',
  ',': 'open-api-providers',
};

/** Answers the entries of the application's menu. */
export function useMenuActions(startNew: () => void) {
  const run = useEffectEvent((action: MenuAction) => {
    const actions: Record<MenuAction, () => void> = {
      'new-canvas'() {
        // The edited picture is to come back to the canvas that it was taken from.
        if (!useOpenView.getState().editedPicture) startNew();
      },
      'save-canvas': project.save,
      'toggle-chat': toggleAssistant,
      'toggle-theme': toggleCanvasTheme,
      'open-api-providers': openApiProviders,
    };
    actions[action]();
  });
  useEffect(() => {
    if (window.morlavex) return window.morlavex.onMenuAction(({ action }) => run(action));
    const onKey = (event: KeyboardEvent) => {
      const key = `${event.shiftKey ? 'shift+' : ''}${event.key.toLowerCase()}`;
      const action = BROWSER_KEYS[key];
      if (!action || !(event.ctrlKey || event.metaKey) || event.altKey) return;
      event.preventDefault();
      run(action);
    };
    window.addEventListener('keydown', onKey);
    return () => window.removeEventListener('keydown', onKey);
  }, []);
}
