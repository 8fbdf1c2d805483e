const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789!@#$%^&*()_+';

export type ScrambleSpeed = 'slow' | 'fast';

/** How many ticks each letter takes, and the milliseconds between two ticks. */
export const scramblePace = {
  slow: { ticksPerLetter: 3, interval: 25 },
  fast: { ticksPerLetter: 4, interval: 10 },
};

/** The text at a tick of the animation: its first letters are final, the others random. */
export const scrambledAt = (text: string, tick: number, speed: ScrambleSpeed) =>
  [...text]
    .map((letter, index) =>
      letter === ' ' || index < tick / scramblePace[speed].ticksPerLetter
        ? letter
        : LETTERS[Math.floor(Math.random() * LETTERS.length)],
    )
    .join('');
