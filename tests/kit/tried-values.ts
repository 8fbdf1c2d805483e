import type { Choices } from '../../shared/models/orders.ts';

/** The values of a setting that a test tries: all of a list, or two different numbers of a range. */
export const triedValues = (choices: Choices): readonly unknown[] =>
  'least' in choices ? [choices.least, choices.most] : choices;
