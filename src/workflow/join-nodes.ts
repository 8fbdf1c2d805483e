import { asChosen } from '../../shared/models/node-choice.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { mediaUrlKey } from '../document/results/media-key.ts';

type Field = keyof WorkflowNode;
type Fields = readonly Field[];

/** Where a node stands and belongs. */
const ARRANGEMENT: Fields = [
  ...(['x', 'y', 'customWidth', 'fittedWidth'] as const),
  ...(['groupId', 'parentIds', 'frameInputs'] as const),
];

const RESULTS: Fields = [
  ...(['resultUrl', 'resultUrls', 'resultAspectRatio', 'resultAspectRatios'] as const),
  ...(['carouselSettings', 'lastVideoGenerationSettings', 'inputUrl'] as const),
  ...(['firstFrame', 'lastFrame'] as const),
  ...(['isUploadedAsset', 'uploadedAssetMimeType', 'isEditedAsset'] as const),
  ...(['providerGeneration', 'resultGenerations'] as const),
  ...(['generationInputs', 'generationTextCount'] as const),
];

type Source = 'own' | 'other' | undefined;

/**
 * The parts of a node that tabs can change independently, with the version that counts when both have
 * changed the part. Undefined if the person has to decide. All other fields form one part: the settings.
 */
const PARTS: readonly { fields: Fields; ofBoth?(versions: NodeVersions): Source }[] = [
  { fields: ['x', 'y'], ofBoth: () => 'own' },
  { fields: ['customWidth', 'fittedWidth'], ofBoth: () => 'own' },
  { fields: ['isPromptExpanded'], ofBoth: () => 'own' },
  { fields: ['carouselIndex'], ofBoth: () => 'own' },
  { fields: ['title'] },
  { fields: ['prompt', 'promptImproved', 'lastImprovedPrompt'] },
  { fields: ['groupId'] },
  { fields: ['parentIds'] },
  { fields: ['frameInputs'] },
  { fields: RESULTS, ofBoth: findAllResults },
];

/** The fields that tell one run of a node from another. */
const RUN: Fields = ['generationJobId', 'generationSettledAt', 'generationErrorDetails'];

/** The state of a run. Projects are saved without it, so a difference doesn't mean a change. */
const PROGRESS: Fields = [
  'status',
  'errorMessage',
  'generationStartTime',
  'generationCancelable',
  'generationRecoveryLabel',
  'imageVariations',
];

/** A node as it was saved, and as two tabs have it now. A node that both have added was never saved. */
interface NodeVersions {
  before: Partial<WorkflowNode>;
  own: WorkflowNode;
  other: WorkflowNode;
}

/**
 * What the other tab has changed about a node. Undefined if both tabs have changed the same thing in
 * different ways.
 */
export function findOtherChanges(versions: NodeVersions): Partial<WorkflowNode> | undefined {
  const { own, other } = versions;
  const named = [...PARTS.flatMap(({ fields }) => fields), ...RUN, ...PROGRESS];
  const parts = [...PARTS, { fields: fieldsWithout(named, versions) }];
  const chosen = {
    before: withChosenSettings(versions.before),
    own: withChosenSettings(own),
    other: withChosenSettings(other),
  };
  const sources = parts.map(
    ({ fields, ofBoth }) => findSource(fields, chosen) ?? ofBoth?.(versions),
  );
  const runSource = findRunSource(versions);
  if (!runSource || sources.includes(undefined)) return undefined;
  const taken = [
    ...parts.flatMap(({ fields }, index) => (sources[index] === 'other' ? fields : [])),
    ...(runSource === 'other' ? [...RUN, ...PROGRESS] : []),
  ];
  const changes: Partial<WorkflowNode> = Object.fromEntries(
    taken
      .filter((field) => !isSame(own[field], other[field]))
      .map((field) => [field, other[field]]),
  );
  const hasResult = Boolean({ ...own, ...changes }.resultUrl);
  return {
    ...changes,
    ...(changes.status === 'idle' && hasResult && { status: 'success' }),
    ...keepLatestEnd(versions),
  };
}

/** One tab may wait for an order that the other has made since. The time tells whether it has. */
function keepLatestEnd({ own, other }: NodeVersions): Partial<WorkflowNode> {
  const ends = [own, other].flatMap(({ generationSettledAt }) => generationSettledAt ?? []);
  return ends.length > 0 ? { generationSettledAt: Math.max(...ends) } : {};
}

/** Whether nothing would be lost with this version of a node that another tab has deleted. */
export function isOnlyArranged(...nodes: [before: WorkflowNode, version: WorkflowNode]) {
  const [before, version] = nodes.map(withChosenSettings) as typeof nodes;
  return fieldsWithout([...ARRANGEMENT, ...PROGRESS], { before, version }).every((field) =>
    isSame(before[field], version[field]),
  );
}

/**
 * The node with only those settings that somebody has chosen. The others change by themselves, as when an
 * input gets its picture.
 */
function withChosenSettings<Node extends Partial<WorkflowNode>>(node: Node): Node {
  const chosen = asChosen(node as Node & WorkflowNode);
  const open = chosen.choice?.unchosen?.map((name) => [name, undefined]) ?? [];
  return { ...chosen, ...Object.fromEntries(open) };
}

function findSource(fields: Fields, { before, own, other }: NodeVersions): Source {
  const changedBy = (version: WorkflowNode) =>
    fields.filter((field) => !isSame(before[field], version[field]));
  const isAgreed = (field: Field) => isSame(own[field], other[field]);
  if (changedBy(other).every(isAgreed)) return 'own';
  return changedBy(own).every(isAgreed) ? 'other' : undefined;
}

/** The version with all results of the other one. Both tabs may have waited for the same order. */
function findAllResults({ own, other }: NodeVersions): Source {
  const hasAllOf = (one: WorkflowNode, another: WorkflowNode) => {
    const keys = resultUrlsOf(one).map(mediaUrlKey);
    return resultUrlsOf(another).every((url) => keys.includes(mediaUrlKey(url)));
  };
  if (hasAllOf(own, other)) return 'own';
  return hasAllOf(other, own) ? 'other' : undefined;
}

function findRunSource(versions: NodeVersions): Source {
  const source = findSource(RUN, versions);
  if (source) return source;
  // Both tabs may have added the result of the same run, or one of them has started another.
  const [own, other] = [versions.own.generationJobId, versions.other.generationJobId];
  if (own && other) return undefined;
  return other ? 'other' : 'own';
}

const fieldsWithout = (fields: Fields, versions: object) =>
  [...new Set(Object.values(versions).flatMap(Object.keys) as Field[])].filter(
    (field) => !fields.includes(field),
  );

/** Compares values as they are saved. The address of a file may have another time stamp in each tab. */
export const isSame = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one, withoutTime) === JSON.stringify(other, withoutTime);

const withoutTime = (_name: string, value: unknown) =>
  typeof value === 'string' && value.startsWith('/library/') ? mediaUrlKey(value) : value;
