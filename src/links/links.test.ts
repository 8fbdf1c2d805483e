/*
 * Runs link imports and previews against the real canvas store, while the backend, the stored
 * project and the measuring of media are faked. Before each test the canvas opens with one link
 * card in the project `film`, and most outcomes are read from the canvas nodes. Promises that the
 * tests settle themselves decide when an answer arrives and in which order, which is what the
 * cases about cancelling, leaving, deleting and relinking depend on.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { LinkImportResult } from '../../shared/link-downloads.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { cancelLinkImport, fetchLinkPreview, importLinkMedia } from '../backend/links.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { canvas } from '../document/store.ts';
import { project } from '../workflow/index.ts';
import { applyPastedLink, handleLinkCancel, handleLinkGenerate, watchLinks } from './index.ts';
import { createLinkNode, createNodeForText } from './link-node.ts';

// Vitest moves these calls above the imports, so the link code gets the fakes when it is loaded.
vi.mock('../backend/links.ts', () => ({
  fetchLinkPreview: vi.fn(),
  importLinkMedia: vi.fn(),
  cancelLinkImport: vi.fn(async () => ({ cancelled: true })),
  // Never calls its listener, so no test sees any progress.
  onLinkImportProgress: () => () => {},
}));
vi.mock('../workflow/index.ts', () => ({
  project: { changeStoredProject: vi.fn(async () => {}) },
}));
vi.mock('../generation/measure-results.ts', () => ({ measurePicture: async () => '3/2' }));
// The clips below expect this size as 9:16, which is 1080/1920 divided by 120.
vi.mock('../generation/video-frames.ts', () => ({ measureVideo: async () => '1080/1920' }));
vi.mock('../ui/sounds/ui-cues.ts', () => ({ playSuccessCue() {} }));

const LINK = 'https://boats.example/post';
let link: WorkflowNode;

/**
 * Another `workflowId` stands for going to another project.
 */
const open = (nodes: readonly WorkflowNode[], workflowId = 'film') =>
  canvas.open({ ...EMPTY_DOCUMENT, nodes }, { workflowId });
const nodes = () => canvas.getState().nodes;

beforeEach(() => {
  // A new link card starts at 0, 0, so these values show that the place was taken over from the
  // link. The status `ready` keeps `watchLinks` from asking for a preview of this card.
  const place: NodePatch = { x: 40, y: 70, customWidth: 300, linkPreviewStatus: 'ready' };
  link = { ...createLinkNode(LINK), ...place, calloutCode: '7' };
  open([link]);
});
// Forgets the recorded calls but keeps the implementations, so a test that downloads sets its own
// answer first.
afterEach(() => vi.clearAllMocks());

const result = (given: Partial<LinkImportResult>): LinkImportResult => ({
  success: true,
  url: '/library/images/a.png',
  id: 'a',
  filename: 'a.png',
  title: 'Boats',
  mediaType: 'image',
  mimeType: 'image/png',
  sourceUrl: LINK,
  ...given,
});

/** Fake downloads that end when the test says so. */
function holdImports() {
  // One entry for each call, in the order of the calls: `held[0]` is the first download.
  const held: PromiseWithResolvers<LinkImportResult>[] = [];
  vi.mocked(importLinkMedia).mockImplementation(() => {
    const one = Promise.withResolvers<LinkImportResult>();
    held.push(one);
    return one.promise;
  });
  return held;
}

test.each<[string, Partial<LinkImportResult>, NodePatch & { type: string }, number]>([
  [
    'a set of photos',
    { urls: ['/library/images/a.png', '/library/images/b.png'] },
    {
      type: 'Image',
      carouselIndex: 0,
      resultUrl: '/library/images/a.png',
      resultUrls: ['/library/images/a.png', '/library/images/b.png'],
    },
    1,
  ],
  [
    'two clips',
    {
      mediaType: 'video',
      mimeType: 'video/mp4',
      url: '/library/videos/a.mp4',
      urls: ['/library/videos/a.mp4', '/library/videos/b.mp4'],
    },
    { type: 'Video', aspectRatio: '9:16', resultUrl: '/library/videos/a.mp4' },
    2,
  ],
  [
    'a sound',
    { mediaType: 'audio', mimeType: 'audio/mpeg', url: '/library/audios/a.mp3' },
    { type: 'Audio', resultUrl: '/library/audios/a.mp3' },
    1,
  ],
])('%s takes the place of its link, in one step', async (_, answer, expected, count) => {
  vi.mocked(importLinkMedia).mockResolvedValue(result(answer));
  expect(await handleLinkGenerate(link.id)).toBe(true);
  const { id, x, y, customWidth } = link;
  expect(nodes()[0]).toMatchObject({
    id,
    x,
    y,
    customWidth,
    calloutCode: '7',
    title: 'Boats',
    status: 'success',
    ...expected,
  });
  expect(nodes()).toHaveLength(count);
  const [first, second] = nodes();
  // The first card keeps the link's x of 40 and width of 300, so the second has to begin beyond
  // 340.
  if (second) expect(second.x).toBeGreaterThan(first!.x + 300);
  // A single undo must remove all new cards and bring back the link. It comes back idle, because a
  // card restored as loading would wait for a download that has already ended.
  canvas.undo();
  expect(nodes()).toMatchObject([{ id, type: 'Link', status: 'idle', linkUrl: LINK }]);
  expect(nodes()[0]?.generationCancelable).toBeUndefined();
});

test('nothing of a cancelled download reaches the card, nor the next one of the same card', async () => {
  const held = holdImports();
  const first = handleLinkGenerate(link.id);
  // The backend may be called only after `handleLinkGenerate` has returned its promise, so the
  // test waits for the call before it goes on.
  await expect.poll(() => held).toHaveLength(1);
  expect(nodes()[0]).toMatchObject({ status: 'loading', generationCancelable: true });
  await handleLinkCancel(link.id);
  expect(cancelLinkImport).toHaveBeenCalledWith(link.id);
  expect(nodes()[0]).toMatchObject({ status: 'idle', errorMessage: undefined });

  // The second download starts before the first one has failed. The late failure then meets a card
  // that is loading again and must not set it to idle.
  const second = handleLinkGenerate(link.id);
  held[0]!.reject(new Failure('Download cancelled.', { code: 'LINK_CANCELLED' }));
  await first;
  expect(nodes()[0]).toMatchObject({ type: 'Link', status: 'loading' });
  await expect.poll(() => held).toHaveLength(2);
  held[1]!.resolve(result({}));
  await second;
  expect(nodes()).toMatchObject([{ type: 'Image' }]);
});

// Both failures come without a code, so only the message tells them apart. The word “cancelled”
// somewhere in a message, here in a title, must not make it a cancellation.
test.each([
  ['“The cancelled regatta” needs a login.', 'error'],
  ['Download cancelled.', 'idle'],
])('%s leaves the card %s', async (message, status) => {
  vi.mocked(importLinkMedia).mockRejectedValue(new Failure(message));
  await handleLinkGenerate(link.id);
  expect(nodes()[0]).toMatchObject({
    type: 'Link',
    status,
    errorMessage: status === 'error' ? message : undefined,
  });
});

test('a download goes on for a project that was left, and shows when that opens again', async () => {
  // `watchLinks` returns its stop function, which runs here even if the test fails.
  onTestFinished(watchLinks());
  const held = holdImports();
  const importing = handleLinkGenerate(link.id);
  await expect.poll(() => held).toHaveLength(1);
  open([], 'other');
  // The card is opened as idle, as if read from storage. Only the watcher can know that its
  // download still runs and show it as loading.
  open([{ ...link, status: 'idle' }]);
  await expect.poll(() => nodes()[0]).toMatchObject({ status: 'loading' });
  // Leaves again before the answer comes, so the result has to go to the stored project and not to
  // the open canvas.
  open([], 'other');
  held[0]!.resolve(result({}));
  await importing;
  expect(nodes()).toEqual([]);
  // The default makes a missing call fail at the next expectation instead of throwing while it is
  // unpacked.
  const [[workflowId, changesFor] = []] = vi.mocked(project.changeStoredProject).mock.calls;
  expect(workflowId).toBe('film');
  // The stored project gets a function from its document to the changes, so the link is looked up
  // in the document as it is then.
  expect(changesFor?.({ ...EMPTY_DOCUMENT, nodes: [link] })[0]).toMatchObject({
    nodes: [{ id: link.id, type: 'Image' }],
  });
});

test('a card that is deleted meanwhile comes back at rest', async () => {
  const held = holdImports();
  const importing = handleLinkGenerate(link.id);
  await expect.poll(() => held).toHaveLength(1);
  canvas.edit({ kind: 'remove', ids: [link.id] });
  held[0]!.resolve(result({}));
  await importing;
  expect(nodes()).toEqual([]);
  // The card was loading when it was removed, yet undo must not bring that status back.
  canvas.undo();
  expect(nodes()).toMatchObject([{ type: 'Link', status: 'idle' }]);
});

test('of two links one after the other only the second shows its preview', async () => {
  // Keeps the answer function by address, so that the later link can be answered first.
  const answers = new Map<string, (title: string) => void>();
  vi.mocked(fetchLinkPreview).mockImplementation(
    (url) =>
      new Promise((done) => {
        answers.set(url, (title) => done({ url, title } as never));
      }),
  );
  onTestFinished(watchLinks());
  const [early, late] = ['https://boats.example/1', 'https://boats.example/2'] as const;
  applyPastedLink(link.id, early);
  // The request must be out before the link changes. Within the pause of 250 ms the first link
  // would be dropped without being asked for, and no late answer could arise.
  await expect.poll(() => answers.has(early)).toBe(true);
  applyPastedLink(link.id, late);
  await expect.poll(() => answers.has(late)).toBe(true);
  answers.get(late)?.('Late');
  await expect.poll(() => nodes()[0]).toMatchObject({ title: 'Late' });
  answers.get(early)?.('Early');
  // Nothing is expected to change, so there is nothing to poll for. The timeout lets the pending
  // promise callbacks run before the check.
  await new Promise((done) => setTimeout(done));
  expect(nodes()[0]).toMatchObject({ title: 'Late', linkPreview: { url: late, title: 'Late' } });
  // The title of the previous page is not used for the new link.
  applyPastedLink(link.id, 'https://www.instagram.com/ada/');
  expect(nodes()[0]).toMatchObject({ title: '@ada', linkPreviewStatus: 'loading' });
  applyPastedLink(link.id, early);
  expect(nodes()[0]?.title).toBe('Link');
});

// An address alone becomes a link, without the space around it and its tracking parameter, and
// with https added. Other words, a second address or a local host make it a text.
test.each([
  [' boats.example/a?utm_source=b\r\n', { type: 'Link', linkUrl: 'https://boats.example/a' }],
  ['See boats.example/a', { type: 'Text', prompt: 'See boats.example/a' }],
  ['https://a.org\nhttps://b.org', { type: 'Text' }],
  ['http://localhost/a', { type: 'Text' }],
])('%j becomes a card of its kind', (text, node) => {
  expect(createNodeForText(text)).toMatchObject(node);
});
