/*
 * Provides one hover session to the tooltips inside it and marks its element while that session is
 * active. Entering the group cancels a pending end and leaving starts the countdown to it; the
 * caller's own pointer handlers run after that.
 */
import {
  type ComponentProps,
  createContext,
  type ElementType,
  type PointerEvent,
  useEffect,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { createHoverSession, type HoverSession } from './hover-session.ts';

export const TooltipSession = createContext<HoverSession | undefined>(undefined);

interface TooltipGroupProps extends ComponentProps<'div'> {
  as?: ElementType;
}

/**
 * A group of controls with tooltips. Once one is shown, those of its neighbours appear without a delay.
 */
export function TooltipGroup({
  as: Element = 'div',
  className = '',
  onPointerEnter,
  onPointerLeave,
  ...rest
}: TooltipGroupProps) {
  const [session] = useState(createHoverSession);
  const { isActive } = useStore(session.store);
  // The effect does nothing but return `keep` as its cleanup, so unmounting clears the timer of a
  // pending end.
  useEffect(() => session.keep, [session]);
  return (
    <TooltipSession value={session}>
      <Element
        className={`t-tt-group ${className}`.trim()}
        data-tt-session={isActive}
        onPointerEnter={(event: PointerEvent<HTMLDivElement>) => {
          session.keep();
          onPointerEnter?.(event);
        }}
        onPointerLeave={(event: PointerEvent<HTMLDivElement>) => {
          session.endSoon();
          onPointerLeave?.(event);
        }}
        {...rest}
      />
    </TooltipSession>
  );
}
