import { type RefObject, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { Editor } from '../editor-context.tsx';

/**
 * Restores the focus after the editor has waited for something. The controls are disabled meanwhile, except
 * for the busy one, and the browser removes the focus from those. If the same control is still disabled, the
 * chosen tool gets the focus.
 */
export function useFocusAfterWaiting({ session }: Editor, root: RefObject<HTMLElement | null>) {
  const isWaiting = useStore(session.store, ({ busyWith }) => busyWith !== undefined);
  const last = useRef<HTMLElement>(null);
  useEffect(
    () =>
      session.store.subscribe(({ busyWith }, before) => {
        if (busyWith && !before.busyWith) last.current = document.activeElement as HTMLElement;
      }),
    [session],
  );
  useEffect(() => {
    if (isWaiting || !last.current) return;
    const { activeTool } = session.store.getState();
    const tool = root.current?.querySelector<HTMLElement>(
      `[data-testid="image-edit-tool-${activeTool}"]`,
    );
    for (const stop of [last.current, tool]) {
      // The browser removes the focus only after the control has been disabled for a moment.
      const isLost = document.activeElement?.matches('body, :disabled');
      if (isLost) stop?.focus({ preventScroll: true });
    }
    last.current = null;
  }, [isWaiting, session, root]);
}
