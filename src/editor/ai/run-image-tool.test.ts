/*
 * Runs the AI tools against a real editor and session, while the sign-in, the services and the
 * rendering are mocked. Each test opens an editor, runs a tool and then reads the session store
 * and the calls that reached the service. The number of those calls stands for what has to be
 * paid. Answers can outlive an editor, so the tests keep apart by using image URLs of their own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ImageToolResult } from '../../../shared/image-tool-answers.ts';
import { callShell } from '../../backend/shell.ts';
import { getSignInIdToken } from '../../session/index.ts';
import { createEditor, type Editor } from '../editor-context.tsx';
import type { AiToolId } from '../model/edit-session.ts';
import { createCropRegion } from '../model/snapshot.ts';
import { aiStateOf, DEFAULT_OUTPAINT_PROMPT, extendsPicture } from './ai-state.ts';
import { callImageTool } from './image-tools.ts';
import { polishOutpaintPrompt } from './polish-prompt.ts';
import { IMAGE_TOOL_TIMEOUT_MS } from './request-picture.ts';
import { runImageTool } from './run-image-tool.ts';

// Vitest lifts these mocks above the imports, so the modules imported above already work with
// them.
vi.mock('../../session/index.ts', () => ({ getSignInIdToken: vi.fn(async () => 'token') }));
vi.mock('../../backend/shell.ts', () => ({ callShell: vi.fn() }));
vi.mock('./image-tools.ts', () => ({ callImageTool: vi.fn() }));
// A URL that ends in "broken" plays a picture that cannot be decoded. The data URL carries the
// file's name as its content, so a test can read from an order which file was sent.
vi.mock('../model/edit-image.ts', () => ({
  async loadEditImage(url: string) {
    if (url.endsWith('broken')) throw new Error('Could not load the image for editing.');
  },
  toDataUrl: async ({ name }: File) => `data:image/png;base64,${name}`,
}));
// The file's name holds the picture and two of its edits. A changed rotation or vertical flip thus
// gives another wish, and the same state gives the same wish again.
vi.mock('./tool-input.ts', () => ({
  async renderToolInput({ session }: Editor) {
    const { imageUrl, snapshot } = session.store.getState();
    return new File([], `${imageUrl}${snapshot.rotation}${snapshot.flipVertical}`);
  },
}));

const answered = (imageDataUrl: string) => ({ imageDataUrl }) as ImageToolResult;
const NEW = 'data:image/png;base64,out';
/**
 * The preview's file is called "shown", which tells it apart from a freshly rendered input in the
 * orders.
 */
const shown = (width: number, height: number) => ({
  file: new File([], 'shown'),
  url: 'blob:shown',
  size: { width, height },
});

beforeEach(() => {
  // The reset also drops the calls counted by the test before, on which the exact call counts
  // below depend.
  vi.mocked(callImageTool).mockReset().mockResolvedValue(answered(NEW));
  // runImageTool logs each failure, and several tests fail on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
// Done here rather than in the tests with fake timers, so that it happens even if one of them
// fails halfway.
afterEach(() => vi.useRealTimers());

/**
 * A random URL by default, because an answer is found again for the same picture, even from
 * another editor. Passing a URL opens the same picture a second time.
 */
function open(imageUrl = `/library/images/${crypto.randomUUID()}.png`) {
  const editor = createEditor(imageUrl);
  const { getState, setState } = editor.session.store;
  setState({ naturalSize: { width: 300, height: 200 } });
  return {
    editor,
    imageUrl,
    getState,
    session: editor.session,
    run: (tool: AiToolId) => runImageTool(editor, tool),
  };
}

test('a result has every edit in it, and is one step to undo', async () => {
  const { editor, session, getState, run, imageUrl } = open();
  // The turn is part of the picture that is sent, so the result must start at 0 again; otherwise
  // it would be turned twice.
  session.commitSnapshot({ ...getState().snapshot, rotation: 90 });
  await run('upscale');
  expect(getState()).toMatchObject({ imageUrl: NEW, usedAiTransforms: ['upscale'], error: '' });
  expect(getState().snapshot.rotation).toBe(0);
  await run('upscale');
  // The second run returned early, since usedAiTransforms already had the tool in it.
  expect(callImageTool).toHaveBeenCalledTimes(1);

  session.undoEdit();
  expect(getState()).toMatchObject({ imageUrl, usedAiTransforms: [] });
  expect(getState().snapshot.rotation).toBe(90);
  session.redoEdit();
  expect(getState()).toMatchObject({ imageUrl: NEW, usedAiTransforms: ['upscale'] });

  // The comparison shows the picture before its first upscaling, however often it is upscaled.
  session.commitSnapshot({ ...getState().snapshot, flipVertical: true });
  // Another URL than before, as the originals are kept in a map by the URL of the result.
  vi.mocked(callImageTool).mockResolvedValue(answered(`${NEW}2`));
  await run('upscale');
  const { originals } = aiStateOf(editor).getState();
  // The rendered input was named after the first picture. The second upscaling finds the entry for
  // its own source and hands that on instead of its input.
  expect(originals.get(NEW)).toContain(imageUrl);
  expect(originals.get(`${NEW}2`)).toBe(originals.get(NEW));
});

test('several crops wait for the new picture, a single one is what it shows', async () => {
  const { session, getState, run } = open();
  const rect = { x: 0, y: 0, width: 0.5, height: 0.5 };
  const crops = [createCropRegion({ rect }), createCropRegion({ rect })];
  session.commitSnapshot({ ...getState().snapshot, crops });
  await run('remove-background');
  // The load of the new picture must not replace the crops that were carried over.
  session.handleSourceImageLoad({ width: 300, height: 200 });
  expect(getState().snapshot.crops).toEqual(crops);

  // With one crop left, the service gets just that part, so the new snapshot starts with a crop of
  // the whole result.
  session.commitSnapshot({ ...getState().snapshot, crops: crops.slice(1) });
  await run('remove-background');
  expect(getState().snapshot.crops).toMatchObject([{ rect: { width: 1, height: 1 } }]);
});

test('crops stay around the same parts of a picture that is extended, and one of the whole grows', async () => {
  const { editor, session, getState, run } = open();
  const rect = { x: 0.5, y: 0.5, width: 0.5, height: 0.5 };
  const crops = [
    createCropRegion(),
    createCropRegion({ rect }),
    createCropRegion({ rect, aspect: '3:2' }),
  ];
  session.commitSnapshot({ ...getState().snapshot, crops });
  // From 300 × 200 to 3:1 the width doubles: growth is (3 × 200) / (1 × 300) = 2. The old picture
  // then takes the middle half of the width and the full height.
  aiStateOf(editor).setState({ outpaintAspect: '3:1', outpaintPreview: shown(300, 200) });
  await run('outpaint');
  session.handleSourceImageLoad({ width: 600, height: 200 });
  // x is 0.25 + 0.5 × 0.5 = 0.5 and the width 0.5 × 0.5 = 0.25, while y and the height stay as
  // they were.
  const expected = { x: 0.5, y: 0.5, width: 0.25, height: 0.5 };
  expect(getState().snapshot.crops.map((crop) => crop.rect)).toEqual([
    { x: 0, y: 0, width: 1, height: 1 },
    expected,
    expected,
  ]);
});

test('a picture is extended again and again, by a wish that is never empty', async () => {
  const { editor, getState, run } = open();
  const ai = aiStateOf(editor);
  await run('upscale');
  // 1799 and 1200 have no common divisor, so that ratio stays as it is; 1800:1200 is reduced to
  // 3:2. The preview is set anew in each round because a finished run clears it.
  for (const width of [1799, 1800]) {
    const outpaintPreview = shown(width, 1200);
    ai.setState({ outpaintAspect: 'original', outpaintPrompt: '  ', outpaintPreview });
    await run('outpaint');
  }
  const orders = vi.mocked(callImageTool).mock.calls.map(([, request]) => request);
  const order = { imageDataUrl: 'data:image/png;base64,shown', prompt: DEFAULT_OUTPAINT_PROMPT };
  expect(orders).toMatchObject([
    {},
    { ...order, targetAspectRatio: '1799:1200' },
    { ...order, targetAspectRatio: '3:2' },
  ]);
  // Extending is not noted as used, which is why the second round was not turned away.
  expect(getState().usedAiTransforms).toEqual([]);
});

test('without a sign-in nothing is ordered', async () => {
  // Only the next request for a token gets null; later tests have their token again.
  vi.mocked(getSignInIdToken).mockResolvedValueOnce(null);
  const { getState, run } = open();
  await run('upscale');
  expect(getState().error).toBe('Sign in is required to use AI image tools.');
  expect(callImageTool).not.toHaveBeenCalled();
});

test('a late picture changes nothing until it is ordered again, and is paid for once', async () => {
  vi.useFakeTimers();
  const late = Promise.withResolvers<ImageToolResult>();
  // Each call would get this same open promise, so only the call count shows whether a second
  // order was made.
  vi.mocked(callImageTool).mockReturnValue(late.promise);
  const { imageUrl, ...given } = open();
  // The answer is also found after the editor was closed and opened again.
  const { getState, run } = open(imageUrl);
  // The first order comes from one editor and the next two from the other. Each waits for the full
  // limit and gives up while the work goes on.
  for (const order of [given.run, run, run]) {
    const running = order('upscale');
    await vi.advanceTimersByTimeAsync(IMAGE_TOOL_TIMEOUT_MS);
    await running;
  }
  expect(getState()).toMatchObject({
    error: 'The image operation took too long. Try again in a moment.',
    busyWith: undefined,
  });
  late.resolve(answered(NEW));
  // Advancing by 0 ms lets the pending promise callbacks run without reaching another time limit.
  await vi.advanceTimersByTimeAsync(0);
  expect(getState()).toMatchObject({ imageUrl, undoStack: [] });
  expect(getState().error).toContain('in the history');
  await run('upscale');
  expect(getState()).toMatchObject({ imageUrl: NEW, error: '' });
  expect(callImageTool).toHaveBeenCalledOnce();
});

test('a late wording is there when it is asked for again, and is paid for once', async () => {
  vi.useFakeTimers();
  const late = Promise.withResolvers<{ analysis: string }>();
  vi.mocked(callShell).mockReturnValue(late.promise as never);
  const { editor, getState } = open();
  const ai = aiStateOf(editor);
  ai.setState({ outpaintPreview: shown(3, 2) });
  const polishing = polishOutpaintPrompt(editor);
  // After 45 seconds the polishing gives up by itself, so awaiting it does not hang.
  await vi.advanceTimersByTimeAsync(45_000);
  await polishing;
  expect(getState().error).toBe('Prompt polishing took too long. Try again in a moment.');
  // The spaces around the wording are there to show that it is trimmed.
  late.resolve({ analysis: ' A wide sea ' });
  await polishOutpaintPrompt(editor);
  expect(ai.getState().outpaintPrompt).toBe('A wide sea');
  expect(callShell).toHaveBeenCalledOnce();
});

test.each<{ tool: AiToolId; orders: number }>([
  { tool: 'upscale', orders: 1 },
  { tool: 'remove-background', orders: 1 },
  // Extending again may be meant to give another result.
  { tool: 'outpaint', orders: 2 },
])('$tool, taken back and wanted again, is $orders to pay', async ({ tool, orders }) => {
  const { session, getState, run } = open();
  await run(tool);
  // Undo brings back the same picture and edits, so the second run makes the very same wish.
  session.undoEdit();
  await run(tool);
  expect(getState().imageUrl).toBe(NEW);
  expect(callImageTool).toHaveBeenCalledTimes(orders);
});

// The first URL already fails the prefix check. The second passes it and fails when it is loaded;
// both end in the same message.
test.each(['https://example.com/a.png', 'data:image/png;base64,broken'])(
  '%s is no picture to go on from',
  async (url) => {
    vi.mocked(callImageTool).mockResolvedValue(answered(url));
    const { getState, run, imageUrl } = open();
    await run('upscale');
    const error = 'The image operation returned an invalid image.';
    expect(getState()).toMatchObject({ error, undoStack: [], imageUrl });
  },
);

// Small differences do not count as extending: 1548 × 672 is about 2.30 against 2.33 for 21:9, and
// 1376 × 768 about 1.79 against 1.78. At 1400 × 1000, 1.4 is 5% away from 4:3 and does count.
test.each([
  ['21:9', 1548, 672, false],
  ['16:9', 1376, 768, false],
  ['4:3', 1400, 1000, true],
  ['original', 1400, 1000, false],
] as const)('%s extends a picture of %d × %d: %s', (aspect, width, height, expected) => {
  const ai = aiStateOf(open().editor);
  ai.setState({ outpaintAspect: aspect, outpaintPreview: shown(width, height) });
  expect(extendsPicture(ai.getState())).toBe(expected);
});
