const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789!@#$%^&*()_+';

export type ScrambleSpeed = 'slow' | 'fast';

/** Ticks that a character takes to settle, and the milliseconds between two ticks. */
export const scramblePace = {
  slow: { ticksPerLetter: 3, interval: 25 },
  fast: { ticksPerLetter: 4, interval: 10 },
};

/** The text as it stands at a tick: settled from the left, random from there on. */
export const scrambledAt = (text: string, tick: number, speed: ScrambleSpeed) =>
  [...text]
    .map((letter, index) =>
      letter === ' ' || index < tick / scramblePace[speed].ticksPerLetter
        ? letter
        : LETTERS[Math.floor(Math.random() * LETTERS.length)],
    )
    .join('');
