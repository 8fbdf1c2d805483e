import { useEffect, useState } from 'react';

const SETTLED_AFTER_MS = 250;

/** The text once it has stopped changing, so that screen readers don't read every step of a change. */
export function useSettledText(text: string) {
  const [settled, setSettled] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(text), SETTLED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return settled;
}
