import { expect, test } from 'vitest';
import {
  buildAgentToolNodeLabels,
  extendAgentToolNodeLabels,
  mergeAgentToolNodeLabels,
} from './agent-node-labels.ts';
import { getAgentSkillDisplayName } from './agent-skill-display-names.ts';
import {
  isHiddenAgentToolCall,
  presentAgentTool,
  type ToolCardStatus,
} from './agent-tool-presentation.ts';
import { buildDetailSegments } from './tool-details.ts';

const UUID = '0190a8f2-3b1c-7def-8abc-0123456789ab';
const canvasContext = {
  capabilities: {
    imageModels: [{ id: 'brush', name: 'Brush', aliases: ['big-brush'] }],
    videoModels: [{ id: 'reel', name: 'Reel' }],
  },
  nodes: [
    { id: 'clip', type: 'Video', title: 'Boat', videoModel: 'reel', calloutCode: '3A' },
    { id: 'picture', type: 'Image', title: 'Rain', imageModel: 'big-brush' },
    { id: UUID, type: 'Image', title: UUID },
  ],
};
const labels = buildAgentToolNodeLabels(canvasContext);

const present = (toolName: string, input: object, status: ToolCardStatus = 'pending', more = {}) =>
  presentAgentTool({ toolCall: { toolName, input }, status, labels, ...more });
const textsOf = (card: ReturnType<typeof present>) => card.details.map(({ text }) => text);

test('creating nodes is shown from the question to the links', () => {
  const nodes = [
    { clientRef: 'hero', type: 'Image', title: 'Paper boat' },
    { clientRef: 'plan', type: 'Text', prompt: 'The rain starts slowly' },
  ];
  expect(present('createNodes', { nodes }, 'approval', { approvalReason: 'asked' })).toMatchObject({
    title: 'Creating nodes',
    description: 'Create 2 nodes',
    statusLabel: 'Needs approval',
    primaryAction: 'Run',
    secondaryAction: 'Cancel',
    approvalText: 'Allow this canvas change?',
  });
  const result = { createdNodeIds: { hero: 'a' } };
  const card = present('createNodes', { nodes }, 'completed', { result });
  expect(card).toMatchObject({ description: 'Created 2 nodes', statusLabel: 'Done' });
  expect(card.details).toEqual([
    {
      text: 'Image - Paper boat',
      segments: [{ text: 'Image - ' }, { text: 'Paper boat', nodeId: 'a' }],
    },
    {
      text: 'Text - Rain starts slowly',
      segments: [{ text: 'Text - ' }, { text: 'Rain starts slowly' }],
    },
  ]);
});

test('what is asked before money is spent or nodes are lost names them', () => {
  const queue = present('queueNodes', { nodeIds: ['clip'], mode: 'dependency_graph' }, 'pending', {
    approvalReason: 'asked',
  });
  expect(queue).toMatchObject({
    description: 'Generate 1 node',
    primaryAction: 'Generate',
    secondaryAction: 'Not now',
  });
  expect(queue.approvalText).toBeUndefined();
  expect(textsOf(queue)).toEqual(['3A - Boat - Reel', 'Includes required dependencies']);

  const targets = Array.from({ length: 12 }, () => ({ nodeId: UUID }));
  const deletion = present('deleteNodes', { targets });
  expect(deletion).toMatchObject({ description: 'Delete 12 nodes', primaryAction: 'Yes' });
  expect(textsOf(deletion)).toEqual(Array(8).fill('Image node'));
});

test('a node that is named by its title or number leads to its card', () => {
  const named = present('deleteNodes', { targets: [{ nodeId: 'Rain' }, { nodeId: '3A' }] });
  expect(named.details.map(({ segments }) => segments.at(-1))).toEqual([
    { text: 'Rain', nodeId: 'picture' },
    { text: '3A - Boat', nodeId: 'clip' },
  ]);
});

test('a change names only what the node has got of it', () => {
  const patch = { title: 'Boat', prompt: 'Rain', videoModel: 'reel', videoDuration: 5 };
  const updates = [{ target: { nodeId: 'clip' }, patch }];
  const card = present('updateNodes', { updates }, 'completed', {
    result: {
      ok: true,
      appliedNodeControls: [{ nodeId: 'clip', videoModel: 'other', videoDuration: 5 }],
      warnings: [{ code: 'promptIsTyped', message: '', operationIndex: 0, nodeIds: ['clip'] }],
    },
  });
  expect(textsOf(card)).toEqual(['3A - Boat - title, duration']);
});

test.each([
  [undefined, 'Started generation for 2 nodes'],
  [['clip'], 'Started generation for 1 node'],
  [[], 'Nothing was left to generate'],
])('a card tells how many of two nodes were started: %j', (queuedNodeIds, description) => {
  const result = { ok: true, queuedNodeIds };
  const card = present('queueNodes', { nodeIds: ['clip', 'picture'] }, 'completed', { result });
  expect(card).toMatchObject({ description, statusLabel: 'Done' });
});

test.each([
  ['queueNodes', { nodeIds: ['clip'] }, 'Generate 1 node'],
  ['deleteNodes', { targets: [{ nodeId: 'clip' }] }, 'Delete 1 node'],
])('a declined %s was skipped, not done', (toolName, input, description) => {
  const result = { ok: false, error: 'User rejected this tool call' };
  const card = present(toolName, input, 'completed', { result });
  expect(card).toMatchObject({ status: 'skipped', statusLabel: 'Skipped', description });
});

test.each([
  ['loadSkill', { skillId: 'film-qc-repair' }, 'Skill: Film QC Repair', []],
  ['loadSkill', { skillId: '<b>' }, 'Skill: Trusted', []],
  [
    'updateNodes',
    {
      updates: [
        {
          target: { nodeId: 'clip' },
          patch: { videoDuration: 5, webSearch: true, title: 'A', prompt: '' },
        },
      ],
    },
    'Updating 1 node',
    ['3A - Boat - duration, title'],
  ],
  ['readImageNodes', { nodeIds: ['gone'] }, 'Reviewing 1 image', ['Image node']],
  [
    'reviewGeneratedTake',
    { nodeId: 'clip', verdict: 'reroll' },
    'Reviewing 3A - Boat',
    ['Generate another take'],
  ],
  ['reviewGeneratedTake', { nodeId: 'clip', verdict: { toString: 1 } }, 'Reviewing 3A - Boat', []],
  ['constructor', {}, 'Working on the canvas', []],
])('%s %j says "%s"', (toolName, input, description, details) => {
  const card = present(toolName, input, 'running');
  expect(card).toMatchObject({ description, primaryAction: 'Run' });
  expect(textsOf(card)).toEqual(details);
});

test('a connection leads to its edge, or to the end that is known', () => {
  const connections = [
    { source: { nodeId: 'picture' }, target: { nodeId: 'clip' }, inputRole: 'image' },
    { source: { nodeId: 'picture' }, target: { clientRef: 'new' } },
  ];
  expect(present('connectNodes', { connections }).details.map(({ segments }) => segments)).toEqual([
    [
      {
        text: 'Rain to 3A - Boat',
        sourceLabel: 'Rain',
        targetLabel: '3A - Boat',
        connection: { parentId: 'picture', childId: 'clip' },
      },
      { text: ' as image input' },
    ],
    [{ text: 'Rain', nodeId: 'picture' }, { text: ' to ' }, { text: 'Untitled node' }],
  ]);
  expect(textsOf(present('disconnectNodes', { connections }))[0]).toBe('Rain to 3A - Boat');
});

test('the longer of two names that begin at the same place is the link', () => {
  const links = [
    { label: 'Image', nodeId: 'a' },
    { label: 'Image node', nodeId: 'b' },
  ];
  expect(buildDetailSegments('Image node to Image', links)).toEqual([
    { text: 'Image node', nodeId: 'b' },
    { text: ' to ' },
    { text: 'Image', nodeId: 'a' },
  ]);
});

test('names given in one call are known in the next', () => {
  const nodes = [{ clientRef: 'hero', type: 'Video', title: 'Storm' }];
  const create = { toolName: 'createNodes', input: { nodes } };
  const result = {
    ok: true,
    createdNodeIds: { hero: 'new' },
    appliedNodeControls: [{ nodeId: 'new', type: 'Video', videoModel: 'reel' }],
  };
  const extended = extendAgentToolNodeLabels(labels, create, result, canvasContext);
  expect(extended.get('new')).toMatchObject({ label: 'Storm', modelLabel: 'Reel' });
  expect(extended.get('hero')).toMatchObject({ label: 'Storm', nodeId: 'new' });
  expect(labels.has('new')).toBe(false);

  const updates = [{ target: { nodeId: 'clip' }, patch: { title: 'Ship' } }];
  const update = { toolName: 'updateNodes', input: { updates } };
  const renamed = extendAgentToolNodeLabels(extended, update);
  expect(renamed.get('clip')).toMatchObject({ label: '3A - Ship', modelLabel: 'Reel' });
  const failed = extendAgentToolNodeLabels(extended, update, { ok: false });
  expect(failed.get('clip')?.label).toBe('3A - Boat');
  expect(mergeAgentToolNodeLabels(renamed, labels).get('clip')?.label).toBe('3A - Boat');
});

test.each([
  ['queueNodes', 'Queue input changed after this job was planned.', /^The canvas changed before/],
  [
    'readImageNodes',
    'Node a does not have a readable image',
    /does not have an image to review yet/,
  ],
  ['createNodes', 'Failed to save: invalid revision', /could not be saved/],
  ['updateNodes', 'Invalid option', /^The requested canvas change was invalid/],
  ['analyze_video', 'Trim the video, then try again.', /^Morly couldn't analyze the video. Try/],
  ['connectNodes', 'ECONNRESET', /^Morly couldn't connect the nodes. Try again.$/],
  ['toString', 'ECONNRESET', /^Morly couldn't update the canvas. Try again.$/],
])('a failed %s is told in plain words: %s', (toolName, error, text) => {
  expect(present(toolName, {}, 'error', { error }).error).toMatch(text);
});

test('skills have names, and those that only find the way are not shown', () => {
  const names = ['model-new-thing-2-1', 'ugc-qc-pack', 'model-x-1-0-5', 'model-wan-3-0', ''];
  expect(names.map(getAgentSkillDisplayName)).toEqual([
    'New Thing 2.1',
    'UGC QC Pack',
    'X 1.0 5',
    'WAN 3.0',
    'Skill',
  ]);
  const load = (skillId: string) => ({ toolName: 'loadSkill', input: { skillId } });
  const hidden = ['skill-index', 'morlavex-platform', 'filmmaker'].filter((id) =>
    isHiddenAgentToolCall(load(id)),
  );
  expect(hidden).toEqual(['skill-index', 'morlavex-platform']);
});
