import type { Page } from 'playwright-core';
import { signUp } from './application.ts';

/** Signs out whoever is there, and creates an account that nobody has used. Returns its address. */
export async function signUpAnew(window: Page) {
  const account = window.getByTestId('account-button');
  const password = window.getByLabel('Password');
  await account.or(password).first().waitFor();
  if (!(await password.isVisible())) {
    await account.click();
    await window.getByTestId('sign-out').click();
  }
  const email = `${crypto.randomUUID()}@example.com`;
  await signUp(window, email);
  return email;
}
