/*
 * Checks when a node's model is replaced by one that is active, for nodes that are idle, queued or
 * loading. Looking at a node, mending it at rest and mending it for its job each treat these
 * states differently.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../document.ts';
import { indexNodes } from '../node-index.ts';
import { createCanvas } from '../store.ts';
import { mendNodes, mendNodesAtRest, withRepairedSettings } from './mend-nodes.ts';

const LITE = 'morlavex-nano-banana-2-lite';
const active = new Set([LITE]);

/**
 * Each node's id is its status, and all start with a model outside the active set, so a changed
 * model shows which nodes were mended.
 */
function openCanvas() {
  const canvas = createCanvas();
  const nodes = (['idle', 'queued', 'loading'] as const).map((status) =>
    makeNode(status, 'Image', { status, imageModel: 'gemini-pro', aspectRatio: '1:1' }),
  );
  canvas.open({ ...EMPTY_DOCUMENT, nodes });
  return canvas;
}

const modelsOn = (canvas: ReturnType<typeof createCanvas>) =>
  canvas.getState().nodes.map(({ imageModel }) => imageModel);

test('a node that waits for its job shows what it will run with, and stays as it was planned', () => {
  const canvas = openCanvas();
  const index = indexNodes(canvas.getState().nodes);
  const shown = [...index.values()].map(
    (node) => withRepairedSettings(node, index, active).imageModel,
  );
  // This is only the view: the queued node shows the active model here, yet the canvas still holds
  // its planned one below.
  expect(shown).toEqual([LITE, LITE, 'gemini-pro']);
  mendNodesAtRest(canvas, [...index.keys()], active);
  expect(modelsOn(canvas)).toEqual([LITE, 'gemini-pro', 'gemini-pro']);
});

test('its job mends it; what is being made stays as it was sent', () => {
  const canvas = openCanvas();
  // No node has the last id, so it must be passed over without an error. The idle node isn't
  // listed and keeps its model.
  mendNodes(canvas, ['queued', 'loading', 'gone'], active);
  expect(modelsOn(canvas)).toEqual(['gemini-pro', LITE, 'gemini-pro']);
});
