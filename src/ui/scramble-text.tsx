import { useEffect, useState } from 'react';
import { type ScrambleSpeed, scrambledAt, scramblePace } from './scramble.ts';

interface ScrambleTextProps {
  text: string;
  hovered: boolean;
  speed?: ScrambleSpeed;
}

/** A label that writes itself anew when the pointer reaches it. */
export function ScrambleText({ text, hovered, speed = 'slow' }: ScrambleTextProps) {
  const [shown, setShown] = useState(text);
  useEffect(() => {
    if (!hovered || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    const { ticksPerLetter, interval } = scramblePace[speed];
    let tick = 0;
    const next = () => {
      if (tick < text.length * ticksPerLetter) return setShown(scrambledAt(text, tick++, speed));
      clearInterval(timer);
      setShown(text);
    };
    const timer = setInterval(next, interval);
    next();
    return () => {
      clearInterval(timer);
      setShown(text);
    };
  }, [text, hovered, speed]);
  return hovered ? shown : text;
}
