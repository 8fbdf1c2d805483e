/*
 * Holds the agent's tools to their contract: which inputs pass unchanged, which are refused and
 * why, which names may be called, and which words their schemas may use. The tools are built once
 * and shared by the tests, which exercise only schemas and definitions and run no tool. The two
 * tables complement each other, with accepted values in the first and their near misses in the
 * second.
 */
import { expect, test } from 'vitest';
import { NEW_AGENT_TOOL_NAMES, SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { jsonSchemaOf } from '../model/tool-json-schema.ts';
import {
  assertKnownNewAgentTool,
  getNewAgentAISDKTools,
  getNewAgentToolDefinitions,
} from './tool-contract.ts';

const tools = getNewAgentAISDKTools();

const position = { x: 0, y: 0 };
/**
 * The node is spread last and supplies the type. The rest is already valid, so `create({ type:
 * 'Character' })` can only fail for its missing `referenceAssetId`.
 */
const create = (node: object) => ({ nodes: [{ clientRef: 'hero', position, ...node }] });
/**
 * Leaves out `nodeType` on purpose: `update({})` is the case that is refused for lacking it.
 */
const update = (change: object) => ({
  updates: [{ target: { nodeId: 'a' }, patch: {}, ...change }],
});
const queue = (input: object) => ({ mode: 'targets_only', ...input });

// Several cases sit on a limit. Four images per node and four ids pass here, while three images
// and five ids are refused below. The capsule case shows that undeclared fields and numbers are
// let through.
test.each([
  ['loadSkill', { skillId: 'skill-index', reason: 'routing' }],
  ['read_image', { nodeId: 'a', imageUrl: '/library/images/a.png' }],
  ['createNodes', create({ type: 'Image', settings: { variationCount: 4 } })],
  ['createNodes', create({ type: 'Style', referenceAssetId: 'asset' })],
  ['updateNodes', update({ nodeType: 'Video', clientRef: 'copy', resultHandling: 'duplicate' })],
  ['deleteNodes', { targets: [{ nodeId: 'a', clientRef: 'hero' }] }],
  ['readImageNodes', { nodeIds: ['a', 'b', 'c', 'd'] }],
  ['queueNodes', queue({ nodeIds: ['a'] })],
  ['updateVideoProjectState', { projectId: 'boat', capsule: { clips: [1], currentClipId: 2 } }],
] as const)('%s takes %j', (name, input) => {
  // A refused input makes `parse` throw. The comparison then shows that no field was dropped or
  // converted on the way.
  expect(tools[name].inputSchema.parse(input)).toEqual(input);
});

// The pattern makes sure that an input is refused for the expected reason and not for some other
// mistake in it.
test.each([
  ['loadSkill', { skillId: 'no-such-skill' }, /skill-index/],
  ['read_image', { prompt: 'What is it?' }, /nodeId or imageUrl is required/],
  ['analyze_video', {}, /nodeId or videoUrl is required/],
  ['createNodes', create({ type: 'Image', settings: { trimStart: 1 } }), /trimStart/],
  ['createNodes', create({ type: 'Image', settings: { variationCount: 3 } }), /variationCount/],
  ['createNodes', create({ type: 'Video', settings: { variationCount: 2 } }), /variationCount/],
  ['createNodes', create({ type: 'Character' }), /referenceAssetId/],
  ['createNodes', create({ type: 'Text', referenceAssetId: 'asset' }), /referenceAssetId/],
  ['createNodes', create({ type: 'Link' }), /type/],
  ['createNodes', { nodes: [] }, /nodes/],
  ['updateNodes', update({}), /nodeType/],
  [
    'connectNodes',
    { connections: [{ source: {}, target: {} }] },
    /nodeId or clientRef is required/,
  ],
  ['deleteNodes', { targets: [{ nodeId: '', clientRef: 'hero' }] }, /nodeId/],
  ['readImageNodes', { nodeIds: [] }, /nodeIds/],
  ['readImageNodes', { nodeIds: ['a', 'b', 'c', 'd', 'e'] }, /nodeIds/],
  ['queueNodes', queue({ nodeIds: [] }), /queueNodes requires targets or nodeIds/],
  ['queueNodes', { nodeIds: ['a'] }, /mode/],
  ['queueNodes', queue({ nodeIds: ['a'], workflowId: 'x' }), /workflowId/],
] as const)('%s refuses %j', (name, input, reason) => {
  const { error } = tools[name].inputSchema.safeParse(input);
  // Zod's message includes the path of each issue, so a field name is enough as a pattern. If the
  // input was accepted, `error` is undefined and the match fails.
  expect(error?.message).toMatch(reason);
});

test('only the tools of the list can be called', () => {
  // Compares the order too, not just the set of names.
  expect(Object.keys(tools)).toEqual(NEW_AGENT_TOOL_NAMES);
  for (const name of NEW_AGENT_TOOL_NAMES) assertKnownNewAgentTool(name);
  // 'toString' exists on every plain object, so a check by property lookup would wrongly find it.
  for (const name of ['imageEdit', 'toString', '']) {
    expect(() => assertKnownNewAgentTool(name)).toThrow(`Unknown new-agent tool: ${name}`);
  }
});

test('people are told which tools the window runs, and which one asks first', () => {
  const definitions = getNewAgentToolDefinitions();
  const inWindow = definitions.filter((tool) => tool.frontendExecuted).map(({ name }) => name);
  // The definitions read the window's own list, while this expectation is worked out from the
  // server's. A tool that is in both lists or in neither makes the test fail.
  expect(inWindow).toEqual(NEW_AGENT_TOOL_NAMES.filter((name) => !SERVER_EXECUTED_TOOLS.has(name)));
  const asking = definitions.filter((tool) => tool.requiresApproval).map(({ name }) => name);
  expect(asking).toEqual(['deleteNodes']);
});

/** The schema keywords that all services behind the gateway accept. */
const KNOWN_WORDS = new Set([
  'type',
  'description',
  'properties',
  'required',
  'additionalProperties',
  'items',
  'anyOf',
  'enum',
  'minItems',
  'maxItems',
  'minLength',
]);

test.each(NEW_AGENT_TOOL_NAMES)('%s is told in words that every model service takes', (name) => {
  const schema = jsonSchemaOf(tools[name].inputSchema);
  expect(schema).toMatchObject({ type: 'object', additionalProperties: false });
  check(schema);

  function check(part: Record<string, unknown>) {
    // Comparing with an empty list makes a failure print the offending words.
    expect(Object.keys(part).filter((word) => !KNOWN_WORDS.has(word))).toEqual([]);
    // Even a field that takes any value has to declare a type.
    expect(part.type ?? part.anyOf).toBeDefined();
    if (part.enum) expect(part).toMatchObject({ type: 'string' });
    // Only the values of `properties` are followed, since its keys are field names and not schema
    // keywords.
    const parts = [
      ...Object.values((part.properties ?? {}) as object),
      ...((part.anyOf ?? []) as object[]),
      ...(part.items ? [part.items] : []),
    ];
    for (const inner of parts) check(inner);
  }
});
