import { Refusal } from '../http/loopback-server.ts';

/** Real services refuse some prompts, so this one draws nothing "forbidden". */
export function refuseForbiddenWords(prompt: unknown) {
  if (!/\bforbidden\b/i.test(String(prompt))) return;
  throw new Refusal(400, 'The safety system refused the word "forbidden" in this prompt', {
    type: 'content_policy_violation',
  });
}
