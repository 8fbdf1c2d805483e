/*
 * Checks the composer's pure helpers against exact results: deleting model tags, ranking models
 * and placing the slash menu. No store or DOM takes part, since the helpers take plain strings,
 * offsets and boxes.
 */
import { expect, test } from 'vitest';
import { formatModelTagChip, type ModelTagEntry } from '../../../shared/model-tags.ts';
import { rankModelTags, removeModelTagAtCaret } from './model-tags.ts';
import { placeSlashMenu } from './place-slash-menu.ts';

/**
 * Builds a valid image model whose id is the lowercased name. The fields come last, so a test can
 * override a default such as providerValid.
 */
const model = (name: string, fields = {}): ModelTagEntry => ({
  id: name.toLowerCase(),
  name,
  provider: 'openai',
  kind: 'image',
  providerValid: true,
  ...fields,
});

test('a whole tag goes with one key, and one blank with it', () => {
  const chip = formatModelTagChip(model('GPT Image 2'));
  const text = `with ${chip} now`;
  // The tag begins at 5, behind the four letters of "with" and one blank. The end offset is
  // exclusive and names the blank before "now".
  const [start, end] = [5, 5 + chip.length];
  const removed = (from: number, to: number, direction: 'backward' | 'forward') =>
    removeModelTagAtCaret(text, from, to, direction);
  expect(removed(end + 1, end + 1, 'backward')).toEqual({ value: 'with now', cursorIndex: 5 });
  expect(removed(end, end, 'backward')).toEqual({ value: 'with now', cursorIndex: 5 });
  // Delete takes the blank before the tag, so the cursor lands at 4. Backspace takes the one
  // behind it and leaves the cursor at 5.
  expect(removed(start, start, 'forward')).toEqual({ value: 'with now', cursorIndex: 4 });
  expect(removed(0, text.length, 'backward')).toEqual({ value: '', cursorIndex: 0 });
  // The selection ends inside the tag, so the cut runs from 2 to the end of the tag.
  expect(removed(2, start + 3, 'forward')).toEqual({ value: 'wi now', cursorIndex: 2 });
  // Undefined means that nothing was handled: the selection touches no tag, or the cursor is on
  // the wrong side or too far away.
  expect(removed(0, 2, 'backward')).toBeUndefined();
  expect(removed(start, start, 'backward')).toBeUndefined();
  expect(removed(end + 2, end + 2, 'backward')).toBeUndefined();
});

test('the best model stands last', () => {
  const tags = [
    model('Zeta', { recommended: true }),
    model('Alpha', { recommended: true }),
    ...Array.from({ length: 9 }, (_, i) => model(`Other ${i}`)),
    model('Gone', { providerValid: false }),
  ];
  const names = (query: string) => rankModelTags(tags, query).map(({ name }) => name);
  // Eleven of the twelve models are valid, but an empty query is cut to eight. The query "other"
  // keeps all nine matches.
  expect(names('')).toHaveLength(8);
  expect(names('').slice(-2)).toEqual(['Zeta', 'Alpha']);
  expect(names('other')).toHaveLength(9);
  expect(names('gone')).toEqual([]);
});

test('the menu of models stays within the panel', () => {
  const container = { left: 1000, right: 1440, top: 0, width: 440 };
  const editor = { left: 1020, right: 1420, top: 800, width: 400 };
  const at = (left: number, top = 800) =>
    placeSlashMenu({
      container,
      editor,
      menuWidth: 208,
      maxHeight: 240,
      slash: { left, right: left + 5, top, width: 5 },
    });
  expect(at(1020)).toEqual({ left: 1029, bottom: 798, openLeft: false, maxHeight: 240 });
  // 248 of 400 is exactly the turning share of 0.62, so the menu opens to the left: 1268 - 208 - 4
  // = 1056.
  expect(at(1268)).toMatchObject({ openLeft: true, left: 1056 });
  // The menu would start at 1249, but the panel's right edge allows 1440 - 208 - 8 = 1224.
  expect(at(1240)).toMatchObject({ openLeft: false, left: 1224 });
  // Only 18 - 8 = 10 pixels are left above the slash, so the least height of 36 applies.
  expect(at(1020, 20).maxHeight).toBe(36);
});
