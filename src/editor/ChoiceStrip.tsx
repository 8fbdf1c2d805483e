/*
 * Lays out choices in a scrollable toolbar and keeps two data attributes on the outer element that
 * tell at which end choices are hidden. One measuring function serves scrolling, resizing and the
 * first layout, while key presses bubble up to the toolbar and move the focus.
 */
import { type ComponentProps, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import styles from './choice-strip.module.css';

interface ChoiceStripProps extends ComponentProps<'div'> {
  label: string;
}

/**
 * A row of choices that scrolls sideways and fades at an end with more of them. The arrow keys go from
 * choice to choice.
 */
export function ChoiceStrip({ label, className = '', children, ...rest }: ChoiceStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = strip.current as HTMLDivElement;
    const measure = () => {
      const { scrollLeft, scrollWidth, clientWidth } = element;
      const hidden = scrollWidth - clientWidth;
      // The margin of 1 px absorbs fractional scroll positions. With 200 px hidden, a position of
      // 199.5 counts as the right end.
      element.dataset.overflowLeft = String(hidden > 1 && scrollLeft > 1);
      element.dataset.overflowRight = String(hidden > 1 && scrollLeft < hidden - 1);
    };
    const observer = new ResizeObserver(measure);
    // The row is observed too, since it can grow while the strip keeps its size.
    for (const box of [element, element.firstElementChild as Element]) observer.observe(box);
    element.addEventListener('scroll', measure);
    // Runs on mount only, so a later selection doesn't move the strip from here.
    element.querySelector('[aria-pressed="true"]')?.scrollIntoView({
      inline: 'center',
      block: 'nearest',
    });
    measure();
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, []);
  return (
    <div ref={strip} className={styles.strip}>
      <div
        role="toolbar"
        aria-label={label}
        className={`${styles.row} ${className}`}
        onKeyDown={walk}
        onWheel={({ deltaX, deltaY }) => {
          // A mouse wheel reports only vertical movement, so it is used for scrolling sideways.
          if (!deltaX) strip.current?.scrollBy({ left: deltaY });
        }}
        {...rest}
      >
        {children}
      </div>
    </div>
  );
}

function walk(event: KeyboardEvent<HTMLElement>) {
  const choices = [...event.currentTarget.querySelectorAll('button')];
  const now = choices.indexOf(event.target as HTMLButtonElement);
  const next = { ArrowLeft: now - 1, ArrowRight: now + 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  // The remainder wraps around: of 5 choices, 5 becomes 0, and -1 stays -1, which `at` reads as
  // the last.
  choices.at(next % choices.length)?.focus();
}
