/*
 * Wraps a control in a span whose pointer events drive a hover store, and shows the label as a
 * manual popover while that store is open. Inside a group the session is shared with the
 * neighbours; elsewhere the tooltip creates its own, and the full delay applies unless it was
 * shown a moment ago.
 */
import './tooltip.css';
import { type ReactNode, useContext, useEffect, useId, useState } from 'react';
import { useStore } from 'zustand';
import { createHover, createHoverSession } from './hover-session.ts';
import { TooltipSession } from './TooltipGroup.tsx';

interface TooltipProps {
  label: string;
  children: ReactNode;
  placement?: 'top' | 'bottom' | 'left' | 'right';
  /** As wide as the surrounding element. */
  block?: boolean;
  disabled?: boolean;
  className?: string;
}

/** Adds a label to a control, shown when the pointer rests on it. */
export function Tooltip({ label, disabled = false, children, ...rest }: TooltipProps) {
  // Switching `disabled` adds or removes the wrapper, which makes React mount the children anew.
  if (disabled || !label.trim()) return children;
  return (
    <Labelled label={label} {...rest}>
      {children}
    </Labelled>
  );
}

function Labelled({
  label,
  children,
  placement = 'top',
  block = false,
  className,
}: Omit<TooltipProps, 'disabled'>) {
  const group = useContext(TooltipSession);
  const [hover] = useState(() => createHover(group ?? createHoverSession()));
  // `start` returns its own cleanup, so unmounting also cancels a label that is still waiting.
  useEffect(() => hover.start(), [hover]);
  const { isOpen } = useStore(hover.store);
  const id = useId();
  const classes = ['t-tt-wrap', block && 't-tt-wrap--block', className].filter(Boolean).join(' ');
  return (
    <span
      className={classes}
      data-tt-ready={isOpen}
      data-tt-open={isOpen}
      onPointerEnter={hover.enter}
      onPointerLeave={hover.leave}
      onPointerDownCapture={hover.press}
    >
      {children}
      <span
        ref={isOpen ? putOnTop : undefined}
        popover="manual"
        className="t-tt"
        data-placement={placement}
        id={id}
        role="tooltip"
        aria-hidden="true"
      >
        {label}
      </span>
    </span>
  );
}

/** Shows the label above open menus and panels too. */
function putOnTop(label: HTMLElement | null) {
  label?.showPopover();
  // When `isOpen` turns false, the ref is taken away and React runs this cleanup, which hides the
  // popover.
  return () => label?.hidePopover();
}
