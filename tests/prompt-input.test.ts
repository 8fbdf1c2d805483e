/*
 * Shows one composer with two attachments on an empty canvas and works it as a person would. Both
 * tests use that same page and composer, in order: the first leaves the field empty again, and the
 * second removes an attachment and sends a message.
 */
import { beforeAll, expect, test } from 'vitest';
import { openCanvas } from './kit/open-canvas.ts';

const { page } = await openCanvas('canvas=empty');

beforeAll(async () => {
  const pixel = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
  const attachments = [
    { id: 'a', name: 'Notes', mediaType: 'application/pdf' },
    { id: 'b', name: 'Boat', mediaType: 'Image', previewUrl: pixel },
  ];
  await page.evaluate(
    `loadComposer().then(({ showComposer }) =>
      showComposer(${JSON.stringify(attachments)}))`,
  );
  await page.getByPlaceholder('Write a message').waitFor();
});

test('the field of a composer grows with its text, scrolls, and shrinks again', async () => {
  const field = page.getByPlaceholder('Write a message');
  const height = async () => (await field.boundingBox())?.height;
  expect(await height()).toBe(40);
  await field.fill('One\nTwo\nThree');
  expect(await height()).toBe(80);
  // Eight line breaks make nine lines. At 20 pixels for each added line that would be 200, but the
  // height stops at 96.
  await field.fill('A line\n'.repeat(8));
  expect(await height()).toBe(96);
  await field.fill('');
  expect(await height()).toBe(40);
});

test('attachments are removed where they may be, and the message is sent without a reload', async () => {
  const remove = page.getByRole('button', { name: 'Remove attachment' });
  await expect.poll(() => page.getByLabel('document').count()).toBe(1);
  await expect.poll(() => remove.count()).toBe(1);
  await remove.click();
  await expect.poll(() => page.getByText('Boat').count()).toBe(0);

  await page.getByPlaceholder('Write a message').fill('Hello');
  await page.getByRole('button', { name: 'Tool' }).click();
  // The button "Tool" must not send the message, so the status is still empty although the field
  // holds "Hello".
  await expect.poll(() => page.getByRole('status').innerText()).toBe('');
  await page.getByRole('button', { name: 'Send message' }).click();
  await expect.poll(() => page.getByRole('status').innerText()).toBe('Hello');
  await page.getByRole('button', { name: 'Stop message' }).waitFor();
});
