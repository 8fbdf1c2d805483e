import type { Round } from '../memory.ts';

export interface Deed {
  /** How often it is done, compared with the others. */
  weight?: number;
  /** Does it, and answers with a line of the story. Undefined if it isn't possible now. */
  act(round: Round): Promise<string | undefined>;
}
