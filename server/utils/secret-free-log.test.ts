import { expect, test, vi } from 'vitest';
import { keepSecretsOutOfLog, withoutSecrets } from './secret-free-log.ts';

const token = `eyJ${'a'.repeat(20)}.${'b'.repeat(20)}.c_-`;

test.each([
  ['at https://api.example/v1?key=abc&x=1:0 failed', 'at https://api.example/v1?… failed'],
  ['at "wss://api.example/?windowToken=abc"', 'at "wss://api.example/?…"'],
  ['through http://me:secret@proxy.example:8080/', 'through http://proxy.example:8080/'],
  ['Authorization: bearer  abcd.efgh', 'Authorization: bearer  …'],
  [`{ idToken: '${token}' }`, "{ idToken: 'eyJ…' }"],
  ['key sk-12345678', 'key sk-…'],
  ['the key fal-1234567890 was refused', 'the key … was refused'],
  ['Backend server running on http://localhost:3001', undefined],
  ['Why? Because a@b.example asked', undefined],
  ['a short value stays', undefined],
])('%j is logged as %j', (line, logged) => {
  const env = { FAL_API_KEY: 'fal-1234567890', APP_SIGN_IN_API_KEY: 'short' };
  expect(withoutSecrets(line, env)).toBe(logged ?? line);
});

test('a line of many megabytes is read in one go', () => {
  for (const start of ['https://x.example/?', 'Bearer ', 'sk-', 'eyJ', '']) {
    expect(withoutSecrets(`${start}${'A'.repeat(5e6)}`, {})).toMatch(/^[^A]*…?A*$/);
  }
});

test('whatever is logged loses its secrets, also deep inside an error', () => {
  const log = { ...console, error: vi.fn() };
  const { error } = log;
  keepSecretsOutOfLog(log);
  log.error(
    '[Test]',
    new Error('refused', { cause: { headers: { authorization: `Bearer ${token}` } } }),
  );
  const [[line]] = error.mock.calls as [[string]];
  expect(line).toContain('[Test] Error: refused');
  expect(line).not.toContain(token);
});
