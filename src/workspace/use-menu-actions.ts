import { useEffect, useEffectEvent } from 'react';
import type { MenuAction } from '../../shared/page-bridge.ts';
import { openApiProviders } from '../providers/open-api-providers.ts';
import { toggleCanvasTheme } from '../ui/appearance.ts';
import { toggleChat, useOpenView } from '../ui/open-view.ts';
import { speak } from '../ui/spoken-news.tsx';
import { project } from '../workflow/index.ts';

/**
 * The shortcuts of the application's menu, which a browser doesn't have. Without them, Ctrl+S would save
 * the web page instead of the project.
 */
const BROWSER_KEYS: Partial<Record<string, MenuAction>> = {
  s: 'save-canvas',
  'shift+c': 'toggle-chat',
  ',': 'open-api-providers',
};

/** Runs the actions of the application's menu. */
export function useMenuActions(startNew: () => void) {
  const run = useEffectEvent((action: MenuAction) => {
    const actions: Record<MenuAction, () => void> = {
      'new-canvas'() {
        // The edited picture belongs to this canvas, so no other canvas is opened before the editor
        // closes.
        if (!useOpenView.getState().editedPicture) startNew();
      },
      async 'save-canvas'() {
        if (await project.save()) speak('Saved');
      },
      'toggle-chat': toggleChat,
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
    // Fields keep their keys to themselves, so it listens before them.
    window.addEventListener('keydown', onKey, { capture: true });
    return () => window.removeEventListener('keydown', onKey, { capture: true });
  }, []);
}
