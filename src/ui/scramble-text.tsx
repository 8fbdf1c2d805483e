/*
 * Plays a short run of random letters for a hovered text. An interval asks `scrambledAt` for the
 * string of each tick and puts it in the `data-shown` attribute, while the real text stays the
 * element's content.
 */
import { useEffect, useState } from 'react';
import { wantsLessMotion } from './less-motion.ts';
import { type ScrambleSpeed, scrambledAt, scramblePace } from './scramble.ts';
import styles from './scramble-text.module.css';

interface ScrambleTextProps {
  text: string;
  hovered: boolean;
  speed?: ScrambleSpeed;
}

/** A text whose letters appear one after the other when the pointer enters. */
export function ScrambleText({ text, hovered, speed = 'slow' }: ScrambleTextProps) {
  const [shown, setShown] = useState<string>();
  useEffect(() => {
    if (!hovered || wantsLessMotion()) return;
    const { ticksPerLetter, interval } = scramblePace[speed];
    let tick = 0;
    const next = () => {
      // `ab cd` at the slow speed takes 5 × 3 = 15 ticks, 25 ms apart, and the call after them
      // ends the run.
      if (tick < text.length * ticksPerLetter) return setShown(scrambledAt(text, tick++, speed));
      clearInterval(timer);
      setShown(undefined);
    };
    // The timer has to exist before the first `next()`, which clears it at once for an empty text.
    const timer = setInterval(next, interval);
    next();
    return () => {
      clearInterval(timer);
      setShown(undefined);
    };
  }, [text, hovered, speed]);
  // Checking `hovered` here hides the letters in the very render where the pointer leaves, before
  // the effect's cleanup.
  return (
    <span className={styles.text} data-shown={hovered ? shown : undefined}>
      {text}
    </span>
  );
}
