/*
 * Checks when a message counts as naming a model, and which earlier words are searched along with
 * it.
 */
import { expect, test } from 'vitest';
import { namesModel, wordsAboutModels } from './asked-model.ts';

const omni = { id: 'morlavex-gemini-omni', name: 'Video Omni', aliases: ['morlavex-video-omni'] };
/**
 * "banana" is on the list of common parts, so only other parts of the id or name can identify this
 * model.
 */
const banana = { id: 'fal-nano-banana-2', name: 'Nano Banana 2' };
const plain = { id: 'morlavex-nano-banana-2', name: 'Image' };

// The last two rows differ in the question: only one that asks what something was made with is
// removed before the search for "model".
test.each([
  ['Make it with omni', omni, true],
  ['Use Video Omni for this', omni, true],
  ['Try a cheaper model', banana, true],
  ['Nimm ein anderes Modell', banana, true],
  ['Başka bir modeli dene', banana, true],
  ['استخدم نموذجا آخر', banana, true],
  ['Do it with my fal key', banana, true],
  ['Put a banana into the image', banana, false],
  ['Put a banana into the image', plain, false],
  ["Make the model's dress red", banana, false],
  ['Make the video longer', omni, false],
  ['Which model was the owl made with? Put snow into it.', omni, false],
  ['Which model is best for snow? Take that one.', omni, true],
])('"%s" names %o: %s', (message, model, isNamed) => {
  expect(namesModel(message, model)).toBe(isNamed);
});

// "Yes" and "Go on" are within the three words of a mere answer; the six-word message at the end
// is not, so the earlier one is ignored.
test('a mere answer takes over what was asked, and what it confirms', () => {
  const said = (role: string, content: string) => ({ role, content });
  const asked = said('assistant', 'It was made with Veo. Shall I take Kling instead?');
  expect(wordsAboutModels('Yes', [asked])).toContain('Kling');
  expect(wordsAboutModels('Yes', [asked])).not.toContain('Veo');
  const before = said('user', 'Make it longer with Kling');
  expect(wordsAboutModels('Go on', [before, said('assistant', 'Done.')])).toContain('Kling');
  expect(wordsAboutModels('Now put a boat into it', [before])).not.toContain('Kling');
});
