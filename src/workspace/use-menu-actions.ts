import { useEffect, useEffectEvent } from 'react';
import type { MenuAction } from '../../shared/page-bridge.ts';
import { toggleAssistant, useOpenView } from '../document/open-view.ts';
import { openApiProviders } from '../screens/api-providers/open-state.ts';
import { toggleCanvasTheme } from '../ui/appearance.ts';
import { project } from '../workflow/index.ts';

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
  useEffect(() => window.morlavex?.onMenuAction(({ action }) => run(action)), []);
}
