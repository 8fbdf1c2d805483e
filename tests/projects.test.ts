import { expect, test } from 'vitest';
import { signUp } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication();

test('projects are renamed, opened again and deleted, and signing out loses nothing', async () => {
  const { window } = running.application;
  const title = window.getByTestId('topbar-title');
  const prompt = window.getByTestId('node-prompt-input');
  const rename = async (name: string) => {
    await title.dblclick();
    await window.getByTestId('topbar-title-input').fill(name);
    await window.keyboard.press('Enter');
  };
  const describe = async (words: string) => {
    await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 260 } });
    await window.getByTestId('context-menu-item-image').click();
    await prompt.fill(words);
  };
  const project = (name: string) =>
    window.getByTestId('project-row').filter({ has: window.getByRole('button', { name }) });

  await signUp(window);
  await rename('Lanterns');
  await describe('A lantern on the lake');
  await window.getByTestId('topbar-projects').click();
  await window.getByTestId('projects-new').click();
  await window.getByTestId('topbar-new-save-and-new').click();
  await window.getByTestId('empty-hint').waitFor();

  await rename('Foxes');
  await describe('A fox in the snow');
  await window.getByTestId('account-button').click();
  await window.getByTestId('sign-out').click();
  await window.getByRole('button', { name: /create an account/i }).waitFor();
  await window.getByLabel('Email').fill('ada@example.com');
  await window.getByLabel('Password').fill('lovelace');
  await window.getByTestId('sign-in-submit').click();
  await title.getByText('Foxes').waitFor();
  await window.getByTestId('canvas-node-card').click();
  await expect.poll(() => prompt.inputValue()).toBe('A fox in the snow');
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await window.getByTestId('node-generate-button').click();
  await window.getByTestId('node-status').getByText('Generating').waitFor();

  await window.getByTestId('topbar-projects').press('Enter');
  await window.locator('[data-testid="projects-new"]:focus').waitFor();
  await project('Lanterns').waitFor();
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await window.keyboard.press(key);
  await title.getByText('Lanterns').waitFor();
  await window.getByTestId('canvas-node-card').click();
  await expect.poll(() => prompt.inputValue()).toBe('A lantern on the lake');

  await window.getByTestId('topbar-projects').click();
  await project('Foxes').getByTitle('Foxes').focus();
  // Two clicks on the bin are no answer, nor is a key that was meant for it.
  await project('Foxes').getByTestId('project-delete').dblclick();
  const question = window.getByRole('alertdialog', { name: 'Delete “Foxes”?' });
  await question.getByText('1 generation in it isn’t finished. It may still be charged.').waitFor();
  await window.keyboard.press('Enter');
  await project('Foxes').getByTitle('Foxes').focus();
  await project('Foxes').getByTestId('project-delete').click();
  await window.getByTestId('project-delete-confirm').click();
  await window.getByTestId('project-row').getByTitle('Foxes').waitFor({ state: 'detached' });
  await project('Lanterns').getByTitle('Lanterns').focus();
  await project('Lanterns').getByTestId('project-delete').click();
  await window.getByTestId('project-delete-confirm').click();
  await window.getByText('No recent projects').waitFor();
  await title.getByText('Untitled Canvas').waitFor();
}, 120_000);
