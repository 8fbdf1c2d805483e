/*
 * Checks that readAccountRecord gives a complete record for any of these inputs and works out the
 * assistant's remaining percentage from amounts when none was sent.
 */
import { expect, test } from 'vitest';
import { readAccountRecord } from './account-record.ts';

// 5 of 20 gives 25, also when the 5 comes as text. An overdrawn budget stays negative, a
// percentage that was sent wins over the amounts, and a budget of zero is not divided by.
test.each([
  [{ remainingBudgetUsd: '5', monthlyBudgetUsd: 20 }, 25],
  [{ remainingBudgetUsd: -2, monthlyBudgetUsd: 20 }, -10],
  [{ remainingBudgetUsd: 5, monthlyBudgetUsd: 20, quotaRemainingPercent: 80 }, 80],
  [{ remainingBudgetUsd: 5, monthlyBudgetUsd: 0 }, undefined],
  [{ monthlyBudgetUsd: 20 }, undefined],
])('an allowance of %o leaves %s percent', (managedChat, percent) => {
  const { usage } = readAccountRecord({ usage: { managedChat } });
  expect(usage.managedChat).toEqual(
    percent === undefined ? managedChat : { ...managedChat, quotaRemainingPercent: percent },
  );
});

test('whatever the service sends, the record has its form', () => {
  expect(readAccountRecord('closed')).toEqual({
    managedModels: [],
    usage: {},
    usageLimitsDisabled: false,
    isLoaded: true,
  });
  expect(
    readAccountRecord({ managedModels: ['a', 5], usage: 3, usageLimitsDisabled: 'yes' }),
  ).toMatchObject({ managedModels: ['a'], usage: {}, usageLimitsDisabled: false });
});
