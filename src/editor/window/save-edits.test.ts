import { expect, test, vi } from 'vitest';
import { createEditor } from '../editor-context.tsx';
import { saveEdits } from './save-edits.ts';

vi.mock('../render/edited-crop.ts', () => ({
  renderEditedCrop: async () => new Blob(['lake']),
  describeLoss() {},
}));

test.each([undefined, 'The disk is full.'])(
  'a picture is handed over as a file, not as text, and its address ends with the saving: %s',
  async (failure) => {
    const editor = createEditor('/library/images/lake.png');
    let address = '';
    // This resolves in the failing case too, because saveEdits catches the error and puts its
    // message into the store.
    await saveEdits(editor, { mode: 'new-node', title: '' }, async ({ dataUrls: [url = ''] }) => {
      address = url;
      expect(await (await fetch(url)).text()).toBe('lake');
      if (failure) throw new Error(failure);
    });
    expect(address).toMatch(/^blob:/);
    await expect(fetch(address)).rejects.toThrow();
    expect(editor.session.store.getState()).toMatchObject({
      error: failure ?? '',
      busyWith: undefined,
    });
  },
);
