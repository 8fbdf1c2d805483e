/*
 * Checks a Runware key with a ping and reads the balance of its account. Both go through one
 * helper that requires the key, sends a single task and throws Runware's refusal as a Failure, so
 * the callers only handle result items.
 */
import { randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { asObject, fieldsOf, numberOf, textOf } from '../../../shared/fields.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { askRunware, errorOf, type RunwareTask, refusalOf } from './api.ts';

export const requireRunwareKey = (apiKey?: string) =>
  requireCredential(apiKey, 'Runware API key not configured. Add RUNWARE_API_KEY to .env');

/**
 * Any error makes this throw, even if items came with it, because errorOf falls back to the first
 * error when none names this task.
 */
async function ask(task: RunwareTask, apiKey: string, label: string) {
  const answer = await askRunware(task, requireRunwareKey(apiKey), label);
  const error = errorOf(answer, task.taskUUID);
  if (error) throw refusalOf(answer, error, label);
  return answer.items;
}

export async function validateRunwareApiKey(apiKey: string) {
  const items = await ask({ taskType: 'ping', ping: true }, apiKey, 'Runware validation');
  if (items.some(({ taskType, pong }) => taskType === 'ping' && pong === true)) return true;
  throw new Failure('Runware validation did not return a pong response.');
}

interface RunwareBalance {
  amount: number | null;
  freeBalance: number | null;
  currency: string | null;
}

/** Returns only the balance, since the answer also contains the team and its keys. */
export async function getRunwareAccountDetails(
  apiKey: string,
): Promise<{ balance: RunwareBalance | null }> {
  const taskUUID = randomUUID();
  const task = { taskType: 'accountManagement', taskUUID, operation: 'getDetails' };
  const label = 'Runware account preflight';
  // The result is matched by the id chosen above, so an item of another task is never read as the
  // account.
  const account = (await ask(task, apiKey, label)).find((item) => item.taskUUID === taskUUID);
  if (!account) throw new Failure(`${label} returned no account details.`);
  const { balance } = account;
  // The balance can be a bare number or an object. A bare 12.5 becomes an amount of 12.5 in USD
  // with an unknown free balance.
  const amount = numberOf(balance);
  if (amount !== undefined) return { balance: { amount, freeBalance: null, currency: 'USD' } };
  // Any other form counts as an unknown balance and not as a failure.
  if (!asObject(balance)) return { balance: null };
  const { amount: left, freeBalance, currency } = fieldsOf(balance);
  return {
    balance: {
      amount: numberOf(left) ?? null,
      freeBalance: numberOf(freeBalance) ?? null,
      currency: textOf(currency) || null,
    },
  };
}
