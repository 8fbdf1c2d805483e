/*
 * Turns one tool call of the assistant into the texts and buttons of its card. presentAgentTool
 * settles the status first, because a skipped or declined result outranks the status passed in,
 * and hands the settled status to tell. There the tool name decides the wording and the detail
 * lines, with changedFields naming what an update altered. presentAgentTool then fills whatever
 * tell left out with fallback titles, segments and button texts. The input of a call is read
 * through fieldsOf, listOf and textOf, and no state is kept between calls.
 */
import { countWithNoun } from '../count.ts';
import { type Fields, fieldsOf, listOf, lookUp, textOf } from '../fields.ts';
import {
  type AgentToolNodeLabels,
  labelOf,
  linkForRef,
  shownNodeLabel,
} from './agent-node-labels.ts';
import { getAgentSkillDisplayName, isHiddenAgentSkillId } from './agent-skill-display-names.ts';
import type { AgentToolCall, AgentToolResult, TakeVerdict } from './run.ts';
import {
  buildDetailSegments,
  connectionDetails,
  type DetailSegment,
  type ToolDetail,
  toolDetail,
} from './tool-details.ts';
import { isUserRejectedResult, sanitizeToolError } from './tool-error-text.ts';
import type { AgentToolName } from './tool-names.ts';

export type ToolCardStatus =
  'approval' | 'completed' | 'skipped' | 'stopped' | 'error' | 'pending' | 'running';

/** The card that the assistant's panel shows for one tool call. */
export interface ToolCard {
  title: string;
  /** The call's status, or "skipped" when the person has declined it. */
  status: ToolCardStatus;
  statusLabel: string;
  description: string;
  descriptionSegments: DetailSegment[];
  /**
   * At most MOST_DETAILS lines, so there can be fewer lines than the description counts.
   */
  details: ToolDetail[];
  /**
   * Left out when the call was skipped or declined, even if an error was passed in.
   */
  error?: string;
  approvalText?: string;
  primaryAction: string;
  secondaryAction: string;
}

type ShownCall = Pick<AgentToolCall, 'toolName' | 'input' | 'summary'>;

/**
 * The cut is made after the description is worded: a call that creates 12 nodes still says
 * "Creating 12 nodes" above its first 8 lines.
 */
const MOST_DETAILS = 8;

/**
 * The Record type demands a label for each status, so a new member of ToolCardStatus doesn't
 * compile until it has one here.
 */
const STATUS_LABELS: Readonly<Record<ToolCardStatus, string>> = {
  approval: 'Needs approval',
  completed: 'Done',
  skipped: 'Skipped',
  stopped: 'Stopped',
  error: 'Failed',
  pending: 'Waiting',
  running: 'Running',
};

/**
 * Used only where tell gives no title of its own, as it does for loadSkill. A tool name that is
 * missing here gets "Updating canvas".
 */
const TOOL_TITLES: Readonly<Record<AgentToolName, string>> = {
  loadSkill: 'Skill',
  read_image: 'Reading image',
  analyze_video: 'Analyzing video',
  updateVideoProjectState: 'Saving video continuity',
  reviewGeneratedTake: 'Reviewing generated take',
  createNodes: 'Creating nodes',
  updateNodes: 'Updating nodes',
  connectNodes: 'Connecting nodes',
  disconnectNodes: 'Removing connections',
  deleteNodes: 'Deleting nodes',
  readImageNodes: 'Reviewing images',
  queueNodes: 'Generating nodes',
};

/** The names of node settings on the cards. Settings that are not listed are not shown. */
const FIELD_LABELS: Readonly<Record<string, string>> = {
  activeStyleId: 'active style',
  aspectRatio: 'aspect ratio',
  generateAudio: 'audio',
  grokImagineMode: 'generation mode',
  imageModel: 'image model',
  prompt: 'prompt',
  resolution: 'resolution',
  title: 'title',
  trimEnd: 'trim end',
  trimStart: 'trim start',
  variationCount: 'variations',
  videoDuration: 'duration',
  videoMode: 'video mode',
  videoModel: 'video model',
};

const VERDICT_LABELS: Readonly<Record<TakeVerdict, string>> = {
  keep: 'Keep this take',
  fix_in_post: 'Fix in post',
  edit: 'Edit this take',
  reroll: 'Generate another take',
  rewrite: 'Rewrite the prompt',
  needs_human_review: 'Needs your review',
};

/** What people read about a call that was not run, although nothing is wrong with it. */
const SKIPPED: Record<
  NonNullable<AgentToolResult['skipped']>,
  Readonly<Partial<Record<string, string>>>
> = {
  needless: {
    createNodes: 'The new nodes were there already',
    updateNodes: 'Nothing was left to change',
    queueNodes: 'Nothing was left to generate',
    deleteNodes: 'Nothing was deleted yet',
  },
  premature: {
    updateNodes: 'Reading the whole text first',
    queueNodes: 'Generation put off until the changes are right',
  },
};

/**
 * Primary text first, then secondary. A tool listed here also loses the extra approval sentence,
 * so adding an entry changes two things on its card.
 */
const BUTTONS: Readonly<Record<string, readonly [string, string]>> = {
  deleteNodes: ['Yes', 'No'],
  queueNodes: ['Generate', 'Not now'],
};

export function presentAgentTool({
  toolCall,
  result,
  status: callStatus,
  labels = new Map(),
  error,
  approvalReason,
}: {
  toolCall: ShownCall;
  result?: Partial<AgentToolResult>;
  /**
   * The status as the caller knows it; the result can still turn it into "skipped".
   */
  status: ToolCardStatus;
  labels?: AgentToolNodeLabels;
  error?: string;
  /**
   * Only whether there is a reason matters: the card shows a fixed sentence and not this text.
   */
  approvalReason?: string;
}): ToolCard {
  const { toolName } = toolCall;
  // Both a skip reported by the tool and a rejection by the person count. Without a result the
  // call can't be skipped here, and the caller's status stands.
  const isSkipped = result && (result.skipped || isUserRejectedResult(result));
  const status = isSkipped ? 'skipped' : callStatus;
  // Gets the settled status, not callStatus. Otherwise a declined call that the caller reports as
  // completed would read "Deleted 2 nodes".
  const telling = tell({ toolCall, result, status, labels });
  const buttons = lookUp(BUTTONS, toolName);
  const [primaryAction, secondaryAction] = buttons ?? ['Run', 'Cancel'];
  return {
    title: telling.title ?? lookUp(TOOL_TITLES, toolName) ?? 'Updating canvas',
    status,
    statusLabel: STATUS_LABELS[status] ?? 'Waiting',
    description: telling.description,
    descriptionSegments: telling.descriptionSegments ?? [{ text: telling.description }],
    details: (telling.details ?? []).slice(0, MOST_DETAILS),
    ...(error && !isSkipped && { error: sanitizeToolError(toolName, error) }),
    // Tools with their own buttons ask for approval through these, so they need no extra text.
    ...(approvalReason && !buttons && { approvalText: 'Allow this canvas change?' }),
    primaryAction,
    secondaryAction,
  };
}

/**
 * Goes through the whole card so that the progress line and the card's description can't drift
 * apart. Labels may be undefined, and the default empty map then takes over.
 */
export const friendlyToolProgress = (
  toolCall: ShownCall,
  status: ToolCardStatus,
  labels?: AgentToolNodeLabels,
  result?: Partial<AgentToolResult>,
) => presentAgentTool({ toolCall, status, labels, result }).description;

export const isHiddenAgentToolCall = (
  toolCall: Pick<ShownCall, 'toolName' | 'input'>,
  result?: Partial<AgentToolResult>,
) => toolCall.toolName === 'loadSkill' && isHiddenAgentSkillId(skillOf(toolCall.input, result));

/**
 * The skill that was really loaded comes before the one asked for. Before there is a result, the
 * id in the input has to do.
 */
const skillOf = (input: unknown, result?: Partial<AgentToolResult>) =>
  textOf(result?.loadedSkill?.id) || textOf(fieldsOf(input).skillId);

/**
 * What differs from tool to tool. Omitted parts have defaults in presentAgentTool: the title comes
 * from TOOL_TITLES, the segments become the plain description, and the details become an empty
 * list.
 */
interface Telling {
  title?: string;
  description: string;
  descriptionSegments?: DetailSegment[];
  details?: ToolDetail[];
}

function tell({
  toolCall,
  result,
  status,
  labels,
}: {
  toolCall: ShownCall;
  result?: Partial<AgentToolResult>;
  status: ToolCardStatus;
  labels: AgentToolNodeLabels;
}): Telling {
  const input = fieldsOf(toolCall.input);
  // Chooses the tense by status. Everything but "completed" and "running" takes the third text, so
  // a pending or declined call reads "Create 3 nodes" and claims nothing was done. With two
  // arguments those statuses share the running text.
  const say = (completed: string, running: string, other = running) =>
    status === 'completed' ? completed : status === 'running' ? running : other;
  const linkTo = (reference: unknown, type?: unknown) => linkForRef(labels, reference, type);

  // Must come before the switch, which would word the call as if it were still to run. A tool
  // without a sentence for its kind of skip, such as createNodes with "premature", falls through
  // and gets the third text of say.
  const skipped = result?.skipped && lookUp(SKIPPED[result.skipped], toolCall.toolName);
  if (skipped) return { description: skipped };
  switch (toolCall.toolName as AgentToolName) {
    case 'loadSkill': {
      const id = skillOf(input, result);
      // The id may come straight from the input, so only lowercase letters, digits and hyphens are
      // passed on. Anything else, an empty id included, is replaced by a fixed one.
      const name = getAgentSkillDisplayName(/^[a-z0-9-]+$/.test(id) ? id : 'trusted');
      return { title: `Skill: ${name}`, description: `Skill: ${name}` };
    }
    case 'read_image':
      return { description: say('Read image', 'Reading image') };
    case 'analyze_video':
      return { description: say('Analyzed video', 'Analyzing video') };
    case 'updateVideoProjectState':
      return {
        description: say(
          'Video continuity saved',
          'Saving continuity details for this video project',
        ),
      };
    case 'reviewGeneratedTake': {
      const node = linkTo(input.nodeId);
      const description = `${say('Reviewed', 'Reviewing')} ${node.label}`;
      // An unknown or absent verdict gives no label, and the card then has no detail line.
      const verdict = lookUp(VERDICT_LABELS, input.verdict);
      return {
        description,
        descriptionSegments: buildDetailSegments(description, [node]),
        details: verdict ? [toolDetail(verdict)] : [],
      };
    }
    case 'createNodes': {
      const nodes = listOf(input.nodes).map(fieldsOf);
      const createdNodeIds = fieldsOf(result?.createdNodeIds);
      return {
        description: `${say('Created', 'Creating', 'Create')} ${countWithNoun(nodes.length, 'node')}`,
        details: nodes.map((entry) => {
          const label = shownNodeLabel(entry);
          const clientRef = textOf(entry.clientRef);
          // The result knows the ids of new nodes first by clientRef; the labels are the fallback
          // when it has none. Before creation both may lack the node, and the line then has no
          // node id.
          const nodeId = textOf(createdNodeIds[clientRef]) || labels.get(clientRef)?.nodeId;
          return toolDetail(`${textOf(entry.type) || 'Node'} - ${label}`, { label, nodeId });
        }),
      };
    }
    case 'updateNodes': {
      const updates = listOf(input.updates).map(fieldsOf);
      return {
        description: `${say('Updated', 'Updating', 'Update')} ${countWithNoun(updates.length, 'node')}`,
        details: updates.map(({ target, nodeType, patch }) => {
          const node = linkTo(target, nodeType);
          // Needs the node id that linkTo found, since the warnings and the applied settings are
          // matched by it.
          const changed = changedFields(fieldsOf(patch), node.nodeId, result);
          return toolDetail(changed ? `${node.label} - ${changed}` : node.label, node);
        }),
      };
    }
    case 'connectNodes':
    case 'disconnectNodes': {
      const connections = listOf(input.connections);
      // Both tools share the layout, but the roles of a connection are shown only when it is being
      // made.
      const isNew = toolCall.toolName === 'connectNodes';
      const verb = isNew
        ? say('Connected', 'Connecting', 'Connect')
        : say('Removed', 'Removing', 'Remove');
      return {
        description: `${verb} ${countWithNoun(connections.length, 'connection')}`,
        details: connectionDetails(connections, labels, { showRoles: isNew }),
      };
    }
    case 'deleteNodes': {
      const targets = listOf(input.targets);
      return {
        description: `${say('Deleted', 'Deleting', 'Delete')} ${countWithNoun(targets.length, 'node')}`,
        details: targets
          .map((target) => linkTo(target))
          .map((node) => toolDetail(node.label, node)),
      };
    }
    case 'readImageNodes': {
      const nodeIds = listOf(input.nodeIds);
      return {
        description: `${say('Reviewed', 'Reviewing', 'Review')} ${countWithNoun(nodeIds.length, 'image')}`,
        details: nodeIds
          .map((id) => linkTo(id, 'Image'))
          .map((node) => toolDetail(node.label, node)),
      };
    }
    case 'queueNodes': {
      // An empty or missing targets list falls back to nodeIds, so both forms of the input are
      // understood.
      const targets = listOf(listOf(input.targets).length ? input.targets : input.nodeIds);
      // Checked before any wording by status, because a held call has started nothing even when
      // its status is "completed".
      const isHeld = result?.warnings?.some(({ code }) => code === 'held');
      if (isHeld) return { description: 'In the queue until you start it' };
      const verb = say('Started generation for', 'Starting generation for', 'Generate');
      const details = targets.map((target) => {
        const node = linkTo(target);
        const model = labelOf(labels, target)?.modelLabel;
        return toolDetail(model ? `${node.label} - ${model}` : node.label, node);
      });
      if (input.mode === 'dependency_graph')
        details.push(toolDetail('Includes required dependencies'));
      // Some may have been generated or deleted before the person agreed, and inputs may be added.
      const started = status === 'completed' ? result?.queuedNodeIds?.length : undefined;
      // Compares with 0 strictly: undefined means that the number isn't known, and the number of
      // targets is used instead. With 3 targets and 2 queued ids the card says "Started generation
      // for 2 nodes".
      if (started === 0) return { description: 'Nothing was left to generate' };
      return {
        description: `${verb} ${countWithNoun(started ?? targets.length, 'node')}`,
        details,
      };
    }
    default:
      return { description: toolCall.summary || 'Working on the canvas' };
  }
}

/**
 * The names of the changed fields. Empty texts, which some models send along, change nothing, and the
 * person's words and models may have been kept.
 */
function changedFields(
  patch: Fields,
  nodeId: string | undefined,
  { warnings = [], appliedNodeControls = [] }: Partial<AgentToolResult> = {},
) {
  // The settings that the node really has after the call. Without an entry for this node no value
  // can differ, and each field of the patch counts as applied.
  const applied = fieldsOf(appliedNodeControls.find((node) => node.nodeId === nodeId));
  // The prompt isn't compared by value; a warning that lists this node is what tells that the
  // person's own text was kept.
  const keepsWords = warnings.some(
    ({ code, nodeIds = [] }) => code === 'promptIsTyped' && nodeIds.includes(nodeId ?? ''),
  );
  return Object.entries(patch)
    .filter(([field, value]) => {
      if (typeof value === 'string' && !value.trim()) return false;
      // A field with another applied value was not changed as asked: with videoDuration 8 in the
      // patch and 5 on the node, "duration" is left out. A field that the node doesn't report
      // counts as changed.
      return field === 'prompt' ? !keepsWords : (applied[field] ?? value) === value;
    })
    .flatMap(([field]) => lookUp(FIELD_LABELS, field) ?? [])
    .join(', ');
}
