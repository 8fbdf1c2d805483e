/*
 * Keeps the written guide and the tool catalogue in step, by comparing the names and JSON examples
 * in the guide with the real definitions.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { getMorlavexMcpTools } from './tool-catalogue.ts';

const guide = readFileSync(
  join(import.meta.dirname, '../../../resources/morlavex-mcp/SKILL.md'),
  'utf8',
);
const tools = getMorlavexMcpTools();
const toolNames = tools.map(({ name }) => name);

test('the guide for outside agents names each tool, and none that does not exist', () => {
  // The part before the first capital or underscore: getCanvas gives get, read_image gives read.
  const verbs = new Set(toolNames.map((name) => name.split(/(?=[A-Z_])/, 1)[0]));
  const inputs = JSON.stringify(tools.map(({ inputSchema }) => z.toJSONSchema(inputSchema)));
  // A word in backticks counts as a tool if it starts with such a verb and is no input field.
  const named = [...guide.matchAll(/`(([a-z]+)[A-Z_]\w+)`/g)]
    .filter(([, name, verb]) => verbs.has(verb) && !inputs.includes(`"${name}":`))
    .map(([, name]) => name);
  expect([...new Set(named)].sort()).toEqual(toolNames.toSorted());
});

test('the examples in the guide are taken as they stand', () => {
  const examples = [...guide.matchAll(/^```json\n(.*?)^```/gms)].map(([, text]) =>
    JSON.parse(text as string),
  );
  const takers = examples.map((example) =>
    tools
      .filter(({ inputSchema }) => inputSchema.safeParse(example).success)
      .map(({ name }) => name),
  );
  // Each example must fit exactly one tool, in the guide's order.
  expect(takers).toEqual([['generateMedia'], ['createNodes']]);
});
