import { isObject } from '../../shared/fields.ts';

/** What the account can use. `isLoaded` is false until the account service has answered. */
export interface AccountRecord {
  managedModels: string[];
  usage: Record<string, unknown>;
  agentDataConsent?: Record<string, unknown>;
  usageLimitsDisabled: boolean;
  isLoaded: boolean;
}

export const unknownAccount: AccountRecord = {
  managedModels: [],
  usage: {},
  usageLimitsDisabled: false,
  isLoaded: false,
};

export const loadedEmptyAccount: AccountRecord = { ...unknownAccount, isLoaded: true };

/** Reads the account record from the service's `entitlement`. */
export function readAccountRecord(entitlement: unknown): AccountRecord {
  if (!isObject(entitlement)) return loadedEmptyAccount;
  const { managedModels, usage, agentDataConsent, usageLimitsDisabled } = entitlement;
  return {
    managedModels: Array.isArray(managedModels)
      ? managedModels.filter((model) => typeof model === 'string')
      : [],
    usage: withManagedChatUsagePercent(usage),
    ...(isObject(agentDataConsent) && { agentDataConsent }),
    usageLimitsDisabled: usageLimitsDisabled === true,
    isLoaded: true,
  };
}

/**
 * Calculates the remaining percentage of the assistant's allowance, if the service has sent only
 * amounts.
 */
export function withManagedChatUsagePercent(usage: unknown): Record<string, unknown> {
  if (!isObject(usage)) return {};
  const chat = usage.managedChat;
  if (!isObject(chat) || Number.isFinite(chat.quotaRemainingPercent)) return usage;
  const remaining = Number(chat.remainingBudgetUsd);
  const monthly = Number(chat.monthlyBudgetUsd);
  if (!Number.isFinite(remaining) || !Number.isFinite(monthly) || monthly <= 0) return usage;
  const quotaRemainingPercent = (remaining / monthly) * 100;
  return { ...usage, managedChat: { ...chat, quotaRemainingPercent } };
}
