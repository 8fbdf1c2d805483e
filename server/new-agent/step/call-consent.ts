/*
 * Adds to a tool call what can be read from the person's message and the conversation before it.
 * The tool's name decides what is looked up: consent for ordering and deleting, attached pictures
 * for ordering, and models nobody named for updates. Other tools get an empty object.
 */
import type { AgentCanvasNode } from '../../../shared/agent/canvas-context.ts';
import { findModel, readOfferedModels } from '../../../shared/agent/model-choice.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import {
  namesModel,
  questionBefore,
  readTurnConsent,
  wordsAboutModels,
} from '../../../shared/agent/turn-consent.ts';
import { fieldsOf, filledTextOf, listOf } from '../../../shared/fields.ts';
import { mediumOf } from '../runs/attachment-words.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

type ConversationOfRun = Pick<
  AgentRunRecord,
  'message' | 'attachments' | 'conversationHistory' | 'canvasContext'
>;

/** What the person's message says about a call that costs money, deletes work or changes who is paid. */
export function describeConsent(
  run: ConversationOfRun,
  { toolName, input }: Pick<AgentToolCall, 'toolName' | 'input'>,
): Pick<AgentToolCall, 'consent' | 'attachedPictures' | 'unaskedModels'> {
  switch (toolName) {
    case 'queueNodes':
      return { consent: readConsent(run), attachedPictures: findAttachedPictures(run) };
    case 'deleteNodes':
      return { consent: readConsent(run) };
    case 'updateNodes': {
      // The field is left out when every model was named, so its presence alone means that there
      // is something to ask.
      const unaskedModels = findUnaskedModels(run, input);
      return unaskedModels.length > 0 ? { unaskedModels } : {};
    }
    default:
      return {};
  }
}

/**
 * An attachment that lies on the canvas is told by its node, another by its own id. One with
 * neither yields an empty list, which flatMap drops.
 */
const findAttachedPictures = ({ attachments }: ConversationOfRun) =>
  attachments
    .filter((attachment) => mediumOf(attachment) === 'image')
    .flatMap(({ nodeId, id }) => nodeId ?? id ?? []);

/**
 * The message is read together with the canvas, the selection and the question that came before
 * it.
 */
function readConsent({ message, canvasContext, conversationHistory }: ConversationOfRun) {
  const nodes = listOf<AgentCanvasNode>(canvasContext.nodes);
  const selectedNodeIds = listOf<string>(canvasContext.selectedNodeIds);
  return readTurnConsent(message, { nodes, selectedNodeIds }, questionBefore(conversationHistory));
}

function findUnaskedModels(
  { message, conversationHistory, canvasContext }: ConversationOfRun,
  input: unknown,
) {
  const { imageModels, videoModels } = fieldsOf(fieldsOf(canvasContext).capabilities);
  const offered = [imageModels, videoModels].flatMap(readOfferedModels);
  const words = wordsAboutModels(message, conversationHistory);
  // Each update contributes at most one model, and one that sets no model contributes nothing.
  const chosen = listOf(fieldsOf(input).updates)
    .map((update) => fieldsOf(fieldsOf(update).patch))
    .flatMap(({ imageModel, videoModel }) => filledTextOf(imageModel ?? videoModel) ?? []);
  // The id is set after the spread, so a model that isn't among the offered ones can still be
  // matched by the id the call uses.
  return chosen.filter((id) => !namesModel(words, { ...findModel(offered, id), id }));
}
