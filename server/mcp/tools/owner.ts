import { createHash } from 'node:crypto';

export const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

/** One conversation of one agent, for one account: nobody else sees what it has ordered. */
export const mcpOwner = (accountId = '', clientId = 'default') =>
  sha256(JSON.stringify([accountId, clientId]));
