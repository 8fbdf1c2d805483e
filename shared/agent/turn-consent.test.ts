/*
 * Pins down, with messages in several languages, what is read from a person's words: whether nodes
 * may be deleted or made anew, and whether a model is named. The consent for a turn is read from a
 * message, mostly along with a canvas, and is then either checked for one node id or compared as a
 * whole. The tests share one canvas and leave it unchanged; a selection is set on a copy.
 */
import { expect, test } from 'vitest';
import { isMeant, namesModel, readTurnConsent, wordsAboutModels } from './turn-consent.ts';

const canvas = {
  nodes: [
    { id: 'pool', title: 'Empty pool' },
    { id: 'owl', title: 'Owl' },
  ],
  selectedNodeIds: [],
};

test.each([
  ['Generate the owl again', true],
  ['Please generate it.', true],
  ['Mach den Clip noch einmal', true],
  ['Une autre version, encore plus sombre', true],
  ['Do the owl over', true],
  ['What happened there? Do it over', true],
  ['Κάνε την αλεπού από την αρχή', true],
  ['Put heavy snow into it and generate it', false],
  ['Put heavy snow into the owl. Generate a picture of a door.', false],
  ['Add one more line to the script. Put heavy snow into the owl.', false],
  ['Write "Fog." Put heavy snow into the owl', false],
  ['Write "Fog." Generate "Owl"', true],
  ['Which model is it made with?', false],
])('%s: another take of what is finished may be wanted: %s', (message, isWanted) => {
  expect(isMeant(readTurnConsent(message, canvas).anew, 'owl')).toBe(isWanted);
});

// The last two rows expect undefined, which means undecided and not refused. Greek is in none of
// the word lists.
test.each([
  ['Delete the owl', true],
  ['Could you tidy up and clear the canvas?', true],
  ['Lösche alle Bilder', true],
  ['古い画像を削除して', true],
  ['Make a clip of an empty theatre under a clear sky', false],
  ['Write "delete me" on the door', false],
  ['Make a quite short video of a limping dog with a borrowed hat', false],
  ['Draw a dog at the beach', false],
  ['The owl has to go', undefined],
  ['Διάγραψε αυτή την εικόνα', undefined],
])('%s: a deletion is wanted: %s', (message, isWanted) => {
  // An undefined deletion passes through `&&` as it is, so toBe can tell it from false. An empty
  // list is truthy and still goes to isMeant.
  const { deletion } = readTurnConsent(message);
  expect(deletion && isMeant(deletion, 'owl')).toBe(isWanted);
});

test('a sentence that names cards is meant for those alone', () => {
  const message = 'Remove “Empty pool”. Put snow into "Owl". Generate "Owl" once more! Go. Now.';
  // The sentences about the owl, and "Go." and "Now.", must not widen the deletion beyond the
  // pool. The consent to make anew is expected as everything except the pool.
  expect(readTurnConsent(message, canvas)).toMatchObject({
    deletion: ['pool'],
    anew: { except: ['pool'] },
  });
  expect(readTurnConsent('Remove the duplicates', canvas)).toMatchObject({
    deletion: 'any',
    anew: [],
  });
});

// The third argument is the question that a bare "Yes" answers.
test('people leave out words of a title, point at what is selected, and confirm a question', () => {
  const selected = { ...canvas, selectedNodeIds: ['owl'] };
  const deletionOf = (...given: Parameters<typeof readTurnConsent>) =>
    readTurnConsent(...given).deletion;
  expect(deletionOf('Delete the pool and the owl', canvas)).toEqual(['pool', 'owl']);
  expect(deletionOf('Delete all but the owl', canvas)).toBe('any');
  expect(readTurnConsent('Make only that one again', selected).anew).toEqual(['owl']);
  expect(deletionOf('Yes', canvas, 'Shall I delete the owl?')).toEqual(['owl']);
});

/**
 * `banana` and `plain` have ids with the same ending but different names, so the rows show that
 * neither "banana" nor "image" as a thing in the picture names a model.
 */
const omni = { id: 'morlavex-gemini-omni', name: 'Video Omni', aliases: ['morlavex-video-omni'] };
const banana = { id: 'fal-nano-banana-2', name: 'Nano Banana 2' };
const plain = { id: 'morlavex-nano-banana-2', name: 'Image' };

// Asking which model was used names none, whereas asking which is best and then saying "Take that
// one" does.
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

// Of the assistant's message just the question counts, so Kling is taken over and Veo isn't. "Go
// on" reaches back to the person's earlier request, but a new request such as the one about the
// boat doesn't.
test('a mere answer takes over what was asked, and what it confirms', () => {
  const said = (role: string, content: string) => ({ role, content });
  const asked = said('assistant', 'It was made with Veo. Shall I take Kling instead?');
  expect(wordsAboutModels('Yes', [asked])).toContain('Kling');
  expect(wordsAboutModels('Yes', [asked])).not.toContain('Veo');
  const before = said('user', 'Make it longer with Kling');
  expect(wordsAboutModels('Go on', [before, said('assistant', 'Done.')])).toContain('Kling');
  expect(wordsAboutModels('Now put a boat into it', [before])).not.toContain('Kling');
});
