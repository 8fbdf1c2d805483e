/*
 * Checks `parseExecutionIntent` against sample messages, grouped by the intent that each must
 * yield. The table is flattened into one test per message, so a failure names the message that was
 * misread.
 */
import { expect, test } from 'vitest';
import { type ExecutionIntent, parseExecutionIntent } from './execution-intent.ts';

/**
 * The `Record` type demands a list for each intent, so a new intent doesn't compile without one.
 * Near misses belong under `open`: in "don't generate it in 4k", the words after "it" keep the
 * refusal from matching, and "don't" then casts doubt on the order "generate it".
 */
const MESSAGES: Readonly<Record<ExecutionIntent, readonly string[]>> = {
  setup_only: [
    'Don’t run it',
    "Make a picture of a lighthouse, but don't generate it yet",
    "I need a clip for the intro. Don't generate anything yet",
    'A red car, without rendering please',
    "don't generate, just add the nodes",
    'Create a node with a red car',
    'Create a new image node with a fox',
    "Don't generate the pictures yet",
    "Write prompts for three posters, but don't generate any images",
  ],
  generate: [
    'make a cat video',
    'Create a node and generate it',
    'Create a new image node with a fox and animate it',
    'Make a clip from this node',
    'Generate a picture of a fox asleep on a piano',
    'swap the two titles and run it',
  ],
  open: [
    '',
    'two lighthouses in fog',
    "An empty street. Don't generate any people",
    "don't generate it in 4k, 1080p is enough",
    'Add a hat to this node',
    'a poster without rendering text',
    'a protest march, and on the banner “don’t run it”',
    'Add snow to the owl, I run it myself',
    'What does it cost when I generate a clip?',
    'Why is this node so blurry, fix it please',
    'Set up a clip of a night train, I want to check the words first',
  ],
};

test.each(
  Object.entries(MESSAGES).flatMap(([intent, messages]) =>
    messages.map((message) => [intent, message] as const),
  ),
)('%s: %s', (intent, message) => {
  expect(parseExecutionIntent(message)).toBe(intent);
});
