import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { listWorkflowAccounts, rememberWorkflowAccount } from './workflow-store.ts';

let library: string;
let workflows: string;
beforeEach(() => {
  library = mkdtempSync(join(tmpdir(), 'morlavex-workflows-'));
  workflows = join(library, 'workflows');
});
afterEach(() => rmSync(library, { recursive: true, force: true }));

test('the registry holds each account once, the latest first, and keeps a damaged file aside', () => {
  expect(rememberWorkflowAccount(workflows, { id: '  ' })).toBeUndefined();
  for (const id of ['a', 'b', ' a ']) rememberWorkflowAccount(workflows, { id, email: 7 });
  expect(listWorkflowAccounts(workflows)).toMatchObject([{ id: 'a', email: '' }, { id: 'b' }]);

  for (const damaged of ['[{"id":', '{"id":"a"}']) {
    writeFileSync(join(library, 'accounts.json'), damaged);
    expect(listWorkflowAccounts(workflows)).toEqual([]);
    rememberWorkflowAccount(workflows, { id: 'c' });
    expect(listWorkflowAccounts(workflows)).toMatchObject([{ id: 'c' }]);
  }
  expect(readdirSync(library).filter((name) => name.includes('.corrupt-'))).toHaveLength(2);
});
