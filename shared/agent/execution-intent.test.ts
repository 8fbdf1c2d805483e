import { expect, test } from 'vitest';
import { parseExecutionIntent } from './execution-intent.ts';

test.each([
  "Don't generate my clips until Friday",
  'Don’t run it',
  'never generate without asking me',
  'please no generating today, my credits are for the trailer',
  "place them, but don't run anything yet",
  'A red car, without rendering please',
  "don't generate, just add the nodes",
  'just create the nodes for the storyboard',
  'Create a node with a red car',
  'Create a video node, connect the harbour photo, name it Harbour',
  "don't generate, just tidy up the clips",
  'cancel that and do not queue it again',
  "Make a picture of a lighthouse, but don't generate it yet",
  "I need a clip for the intro. Don't generate anything yet",
  'Mach ein Bild von einem Leuchtturm, aber noch nicht generieren',
  'Prépare une image de phare, mais ne la génère pas encore',
  'Prepara un video del puerto, pero no lo generes todavía',
  'Подготовь картинку маяка, но пока не генерируй',
  '准备一张灯塔的图片，先不要生成',
])('declines a generation, or wants nodes alone: %s', (message) => {
  expect(parseExecutionIntent(message)).toBe('setup_only');
});

test.each([
  'make a cat video',
  'Create a node and generate it',
  'Regenerate node 3',
  'retry the failed nodes',
  'Animate the selected node',
  'swap the two titles and re-run it',
  'Generate a 16:9 picture of a fox asleep on a piano',
  'the tagline is fine, now generate the clip',
  'generate new versions of both pictures',
  'generate a logo for my bakery',
  'please render shot 4 again',
])('orders a generation: %s', (message) => {
  expect(parseExecutionIntent(message)).toBe('generate');
});

test.each([
  ['nothing said', ''],
  ['a subject', 'two lighthouses in fog'],
  ['part of the picture', "An empty street. Don't generate any people"],
  ['part of the picture', 'a poster without rendering text'],
  ['a scene', 'a horse in tall grass, quite still, never running'],
  ['a scene', "an empty pavement, no queue in front of the baker's"],
  ['a limit', "don't generate it in 4k, 1080p is enough"],
  ['one of two', "don't generate the second one, generate the first one"],
  ['a banner', 'a protest march, and on the banner “don’t run it”'],
  ['somebody else', "my boss says 'generate more options', but two are enough"],
  ['a question', 'What does it cost when I generate a clip?'],
  ['a condition', 'When the logo has arrived, generate the poster.'],
  ['a delay', 'Generate it, but wait for my ok'],
  ['anger', 'STOP GENERATING THINGS I DID NOT ASK FOR'],
  ['a change of mind', 'Generate the clip ... on second thoughts, leave it'],
  ['a plan', 'Make a plan for a video'],
  ['a project', 'Create a new project with these images'],
  ['a workflow', 'Generate a workflow with three nodes'],
  ['a talk', 'Run through the shots with me'],
  ['a node and its clip', 'place a video node next to it and start it'],
  ['German', 'generate bitte erst morgen'],
  ['one of two', 'Den Fuchs noch nicht generieren, mach erst die Eule'],
  ['a complaint', 'Das ist noch nicht gut, mach es neu'],
  ['Chinese', '不要 generate'],
  ['words', 'Generate titles for all shots'],
  ['words', 'Generate a tagline for the wolf clip'],
  ['words', 'generate this headline again but shorter'],
  ['words', 'generate a treatment for my short film'],
  ['words', "generate the clip's title"],
  ['words', 'generate scene 3 dialogue'],
  ['words', "a fox in the snow, and don't generate image captions"],
  ['a paper', 'Generate a quote for the whole film'],
  ['an approval', "Queue these up for Anna's approval"],
  ['a budget', 'generate all of them pending budget approval'],
  ['a signal', 'Render it on my go'],
  ['another line', 'queue these behind the trailer'],
  ['a node and its picture', 'Add an image node of a lighthouse, go!'],
  ['nodes and their clips', 'just create the nodes and get going with the clips'],
  ['one of all', "don't generate everything, only the selected one"],
  ['another kind', "don't generate images anymore, I want clips"],
  ['another kind', "don't generate it, make a clip of the harbour"],
  ['nodes that are there', 'rename the nodes so that I can find them again'],
])('leaves it to the assistant, as for %s: %s', (_, message) => {
  expect(parseExecutionIntent(message)).toBe('open');
});
