import { hash } from 'node:crypto';

/**
 * Identifies one conversation of an agent and its account. Only the same owner can see its
 * generations.
 */
export const mcpOwner = (accountId = '', clientId = 'default') =>
  hash('sha256', JSON.stringify([accountId, clientId]));

export const ACCOUNT_CHANGED =
  'The signed-in account changed. Return to the original account and reuse the same requestId to recover the generation.';
