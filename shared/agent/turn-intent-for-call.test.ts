/*
 * Pins down which wishes from a message end up on a tool call. `parseTurnIntent` reads the
 * message, `turnIntentForCall` compares the result with the settings in the call, and the rows
 * state what is left to apply. An empty object means that the call stays as the assistant made it.
 */
import { expect, test } from 'vitest';
import { parseTurnIntent } from './agent-turn-intent.ts';
import { turnIntentForCall } from './turn-intent-for-call.ts';

/**
 * Turns each argument into the settings of one clip, so `creating({}, {})` asks for two clips and
 * leaves their settings open.
 */
const creating = (...settings: object[]) => ({
  toolName: 'createNodes',
  input: { nodes: settings.map((one) => ({ type: 'Video', settings: one })) },
});
/**
 * Places each patch where `settingsInCall` looks for it. Wishes are never filled into an update,
 * so a row with one expects a result only where the wish is certain.
 */
const updating = (...patches: object[]) => ({
  toolName: 'updateNodes',
  input: { updates: patches.map((patch) => ({ patch })) },
});
const wide = { aspectRatio: '16:9' };
const tall = { aspectRatio: '9:16' };
const square = { aspectRatio: '1:1' };
const veo = '@model[pika/Veo | video | id=veo]';

// "Two foxes on a piano, 9:16" fills in the ratio for two open nodes, but doesn't replace a 16:9
// already chosen. "Make it 9:16" is certain and replaces it, as there is a single node.
test.each([
  ['A wide banner, a square post and a 9:16 story', creating(wide, square, tall), {}],
  ['Make the trailer 16:9 and the teaser upright', updating(wide, tall), {}],
  ['rewrite the harbour and make the market 5 seconds long', updating({ prompt: 'Fog' }), {}],
  ['the clip was 4k, nobody needs that', creating({}), {}],
  ['A countdown: “10 seconds to midnight”', creating({}), {}],
  ['She waits for 3 seconds, then opens the letter', creating({}), {}],
  ['a clock on the wall that shows 9:16', creating({}), {}],
  ['Make it 5 seconds longer', updating({ videoDuration: 10 }), {}],
  ['A fox, never use 4k, it eats my credits', creating({}), {}],
  ["A fox, please don't render it in 4k", creating({}), {}],
  ['16:9 is too wide, make a poster of a fox', creating({}), {}],
  ['I have 4k credits left, make a picture of a fox', creating({}), {}],
  ['a runner crosses the line after 9.58 seconds', creating({}), {}],
  ["don't use motion control", creating({}), {}],
  ["a clip of rain, don't generate audio", creating({}), { generateAudio: false }],
  ["I don't need a silent clip", creating({}), {}],
  [`a clip of rain, but don't use ${veo}`, creating({}), {}],
  ["l'image du phare en 16:9 s'il te plaît", creating({}), wide],
  ['a poster in 16:9, and one in 1:1 for the shop', creating({}), {}],
  ['1:1 please, not 4:3', creating({}), square],
  ['two foxes on a piano, 9:16', creating({}, {}), tall],
  ['two foxes on a piano, 9:16', creating(wide), {}],
  ['Make it 9:16', creating(wide), tall],
  ['Make it 9:16', updating({ prompt: 'Fog' }), tall],
  ['Should I make it 9:16?', creating(wide), {}],
  [`use ${veo} for it`, updating({ videoModel: 'kling' }), { videoModel: 'veo' }],
  [`${veo} has messed up the hands, take something else`, updating({ videoModel: 'kling' }), {}],
])('after %j, %j is completed with %j', (message, call, wishes) => {
  expect(turnIntentForCall(parseTurnIntent(message), call)).toEqual(wishes);
});

// The earlier node counts too: two settings are compared, one already has a ratio, so nothing is
// filled in. Two nodes also rule out a replacement, although `creating(wide)` holds just one.
test('a wish that an earlier call has fulfilled is not meant for the next node', () => {
  const turn = parseTurnIntent('Make a 9:16 clip of a fox');
  expect(turnIntentForCall(turn, creating({}), [creating(tall)])).toEqual({});
  expect(turnIntentForCall(turn, creating(wide), [creating(tall)])).toEqual({});
});
