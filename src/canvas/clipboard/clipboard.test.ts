/*
 * Checks the clipboard format from both sides: that what the builder writes, the parser reads back
 * unchanged, and that damaged or hand-made HTML yields nothing or only checked nodes. The last
 * test goes on to the step after parsing, where pasted nodes get new ids and lose what ties them
 * to nodes outside the paste.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { remapPastedNodes } from '../../document/files/pasted-nodes.ts';
import { releaseVideoFrames } from '../../document/results/video-moment.ts';
import { parseCanvasClipboardHtml } from './read-html.ts';
import { buildCanvasClipboardHtml } from './write-html.ts';

/**
 * btoa makes one byte of each character while the parser decodes UTF-8, so payloads given to this
 * helper have to stay ASCII.
 */
const htmlOf = (payload: unknown) =>
  `<!--morlavex-canvas-clipboard:${btoa(JSON.stringify(payload))}-->`;

test('nodes come back from the clipboard, whatever other programs put around them', () => {
  // The umlaut and the emoji need the UTF-8 step before Base64, and the repetition makes the
  // payload long. The quotes, the "<" and the line break must survive both JSON and the HTML
  // around them.
  const fox = makeNode('a', 'Text', { prompt: 'Füchse 🦊 & "a < b"\nend'.repeat(4000) });
  const html = buildCanvasClipboardHtml([fox], 'a < b\n"c"');
  // Base64 has no "<", so the first "<div>" is where the visible text begins.
  expect(html.slice(html.indexOf('<div>'))).toBe('<div>a &lt; b<br>&quot;c&quot;</div>');
  expect(parseCanvasClipboardHtml(`<html><body>${html}</body>`)).toEqual({
    version: 1,
    nodes: [fox],
  });
});

test.each([
  ['', 'nothing'],
  ['<p>text</p>', 'no nodes'],
  ['<!--morlavex-canvas-clipboard:e30=', 'no end'],
  ['<!--morlavex-canvas-clipboard:%%-->', 'no Base64'],
  [htmlOf({ version: 2, nodes: [] }), 'a later version'],
  [htmlOf({ version: 1, nodes: {} }), 'no list'],
])('%s holds %s', (html) => {
  // All of these give undefined rather than an empty list, whether the markers are missing,
  // decoding throws or the decoded value has the wrong shape.
  expect(parseCanvasClipboardHtml(html)).toBeUndefined();
});

test('what a foreign page calls a node is read like one from a file', () => {
  // Three degrees of damage: the first node loses just its two bad fields, the second is dropped
  // whole for its unknown type, and null is no node.
  const nodes = [
    { ...makeNode('a'), title: {}, resultUrl: 'file:///etc/passwd' },
    { ...makeNode('b'), type: 'Script' },
    null,
  ];
  expect(parseCanvasClipboardHtml(htmlOf({ version: 1, nodes }))?.nodes).toEqual([makeNode('a')]);
});

test('pasted nodes are connected with one another, and with no original', () => {
  const nodes: WorkflowNode[] = [
    makeNode('2', 'Image', {
      parentIds: ['1'],
      calloutCode: '2',
      groupId: 'g',
      status: 'queued',
      errorMessage: 'x',
      selectedVideoFrameSourceNodeId: '1',
      selectedVideoFrameTime: 3,
      imageArrayConnections: [{ nodeId: '2', parentIds: ['1'], children: [] }],
    }),
    makeNode('3', 'Video', {
      parentIds: ['1', '2'],
      status: 'loading',
      resultUrl: '/3.mp4',
      generationStartTime: 1,
      frameInputs: [
        { nodeId: '1', order: 'start' },
        { nodeId: '2', order: 'end' },
      ],
    }),
  ];
  // Node "1" isn't among the pasted ones, so links to it must go, while the link from "3" to "2"
  // must follow the new id of "2".
  const [second, third] = releaseVideoFrames(remapPastedNodes(nodes));
  // The queued node has no result and falls back to idle, whereas the loading one below has a
  // resultUrl and becomes a success.
  expect(JSON.parse(JSON.stringify(second))).toEqual(
    makeNode(second?.id as string, 'Image', { status: 'idle' }),
  );
  expect(third).toMatchObject({
    parentIds: [second?.id],
    status: 'success',
    resultUrl: '/3.mp4',
    frameInputs: [{ nodeId: second?.id, order: 'end' }],
  });
  // With the quotes, a search for "1" finds only a whole string, not a digit within a new id or a
  // number.
  const ids = ['1', '2', '3', 'g'].map((id) => `"${id}"`);
  expect(ids.filter((id) => JSON.stringify([second, third]).includes(id))).toEqual([]);
});
