import { type Fields, fieldsOf, listOf, textOf, withoutUndefined } from '../fields.ts';
import type { WorkflowNode } from '../workflow-node.ts';
import { parseControlIntent } from './agent-turn-intent.ts';
import type { CanvasCapabilities } from './canvas-context.ts';
import {
  findModel,
  nameToOrder,
  pickDefaultModel,
  readOfferedModels,
  snapDuration,
  snapOption,
} from './model-choice.ts';
import type { TurnIntent } from './run.ts';

type Capabilities = Partial<Pick<CanvasCapabilities, 'imageModels' | 'videoModels'>>;

/**
 * Puts the settings that the person wished for over those that the assistant chose, as far as the
 * model offers them. `turnIntentForCall` says first which wishes concern the call. The functions here
 * return new objects and leave their arguments unchanged.
 */
export function bindTurnIntentToToolInput(
  toolName: string,
  input: unknown,
  turnIntent: TurnIntent = {},
  capabilities: Capabilities = {},
  nodes: readonly Partial<WorkflowNode>[] = [],
): unknown {
  const given = fieldsOf(input);
  if (toolName === 'createNodes' && Array.isArray(given.nodes)) {
    const bind = (entry: unknown) => bindTurnIntentToCreateNode(entry, turnIntent, capabilities);
    return { ...given, nodes: given.nodes.map(bind) };
  }
  if (toolName === 'updateNodes' && Array.isArray(given.updates)) {
    const bind = (update: unknown) => {
      const { nodeId } = fieldsOf(fieldsOf(update).target);
      const node = listOf(nodes).find((candidate) => fieldsOf(candidate).id === nodeId);
      return bindTurnIntentToUpdate(update, turnIntent, capabilities, nodeId ? node : undefined);
    };
    return { ...given, updates: given.updates.map(bind) };
  }
  return input;
}

export function bindTurnIntentToCreateNode<Entry>(
  entry: Entry,
  turnIntent: TurnIntent = {},
  capabilities: Capabilities = {},
): Entry {
  const node = fieldsOf(entry);
  const given = fieldsOf(node.settings);
  const prompt = textOf(node.prompt) || textOf(given.prompt);
  const intent = mergeIntent(turnIntent, given, parseControlIntent(prompt));
  const settings = applyIntent(node.type, given, intent, { capabilities, node, prompt });
  if (!settings || (!node.settings && Object.keys(settings).length === 0)) return entry;
  return { ...entry, settings };
}

export function bindTurnIntentToUpdate<Update>(
  update: Update,
  turnIntent: TurnIntent = {},
  capabilities: Capabilities = {},
  currentNode?: unknown,
): Update {
  const { patch: asked, nodeType } = fieldsOf(update);
  const given = fieldsOf(asked);
  // A change of the title alone must not change the model or the length too.
  if (Object.keys(given).every((field) => field === 'title')) return update;
  const node = fieldsOf(currentNode);
  // Only new words count: those of the node's old prompt may be older than its settings.
  const before = parseControlIntent(node.prompt);
  const words = Object.entries(parseControlIntent(given.prompt)).filter(
    ([field, value]) => before[field as keyof TurnIntent] !== value,
  );
  const intent = mergeIntent(turnIntent, given, Object.fromEntries(words));
  const prompt =
    textOf(given.prompt) || textOf(node.prompt) || textOf(fieldsOf(node.settings).prompt);
  const type = nodeType || node.type;
  const patch = applyIntent(type, given, intent, { capabilities, node, prompt });
  return patch ? { ...update, patch } : update;
}

/**
 * The wishes of the message, and those that the words of the prompt add where the assistant chose
 * nothing. Only the message can choose a model or a resolution: in a prompt, "4K" is a style.
 */
function mergeIntent(
  turn: TurnIntent,
  given: Fields,
  { resolution: _, ...promptWords }: TurnIntent,
): TurnIntent {
  const added = Object.entries(promptWords).filter(([field]) => given[field] === undefined);
  return { ...Object.fromEntries(added), ...withoutUndefined(turn) };
}

interface Surroundings {
  capabilities: Capabilities;
  node: Fields;
  prompt: string;
}

/** The node's settings with the intent applied; nothing for a node that no model generates. */
function applyIntent(
  type: unknown,
  given: Fields,
  intent: TurnIntent,
  { capabilities, node, prompt }: Surroundings,
): Fields | undefined {
  if (type !== 'Image' && type !== 'Video') return undefined;
  const key = type === 'Image' ? 'imageModel' : 'videoModel';
  const models = readOfferedModels(capabilities[`${key}s`]);
  const requested = intent[key] || given[key];
  const current = [node[key], node.model].map(textOf).find((id) => id && id !== 'Upload');
  const wanted = requested || current;
  // A node keeps its model also while that can't be used. Another one would have another price.
  const routed = wanted ? findModel(models, wanted) : pickDefaultModel(models, prompt);
  const model = routed ?? findModel(models, given[key]);

  const settings = { ...given };
  if (routed) settings[key] = nameToOrder(routed, wanted);
  const aspectRatio = snapOption(intent.aspectRatio, model?.aspectRatios);
  if (aspectRatio) settings.aspectRatio = aspectRatio;
  const resolution = snapOption(intent.resolution, model?.resolutions);
  if (resolution) settings.resolution = resolution;
  if (type === 'Image') return settings;

  const duration = snapDuration(intent.videoDuration, model?.durations) ?? intent.videoDuration;
  // An empty list means that the model has no length setting. A request with a length would be
  // refused.
  const hasDuration = !Array.isArray(model?.durations) || model.durations.length > 0;
  if (hasDuration && Number.isFinite(duration)) settings.videoDuration = duration;
  if (intent.videoMode) settings.videoMode ||= intent.videoMode;
  if (intent.generateAudio !== undefined) settings.generateAudio ??= intent.generateAudio;
  return settings;
}
