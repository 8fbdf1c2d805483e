import { Refusal } from '../http/call.ts';

/** Refuses prompts with the word "forbidden", to play services that refuse some prompts. */
export function refuseForbiddenWords(prompt: unknown) {
  if (!/\bforbidden\b/i.test(String(prompt))) return;
  throw new Refusal(400, 'The safety system refused the word "forbidden" in this prompt', {
    type: 'content_policy_violation',
  });
}
