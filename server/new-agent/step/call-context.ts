/*
 * Adds to a tool call the doubts that the run raises about it, along with the attached pictures
 * and the models that nobody named. Ordering nodes is checked for all kinds of doubt, deleting
 * them only for an attached document, and updating them for unasked models. An empty object means
 * that the tool has nothing to report.
 */
import { namesModel, wordsAboutModels } from '../../../shared/agent/asked-model.ts';
import { parseExecutionIntent } from '../../../shared/agent/execution-intent.ts';
import { findModel, readOfferedModels } from '../../../shared/agent/model-choice.ts';
import type { AgentToolCall, MessageDoubt } from '../../../shared/agent/run.ts';
import { fieldsOf, filledTextOf, listOf } from '../../../shared/fields.ts';
import { mediumOf } from '../runs/attachment-words.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

type ConversationOfRun = Pick<
  AgentRunRecord,
  'message' | 'attachments' | 'conversationHistory' | 'canvasContext'
>;

/** What the window has to know of the message to run a call that costs money or deletes work. */
export function describeContext(
  run: ConversationOfRun,
  { toolName, input }: Pick<AgentToolCall, 'toolName' | 'input'>,
): Pick<AgentToolCall, 'doubt' | 'attachedPictures' | 'unaskedModels'> {
  switch (toolName) {
    case 'queueNodes':
      return { doubt: findDoubt(run), attachedPictures: findAttachedPictures(run) };
    case 'deleteNodes':
      // The wording of the message isn't examined here, so a deletion is doubted only because of a
      // document.
      return hasDocument(run) ? { doubt: 'document' } : {};
    case 'updateNodes': {
      const unaskedModels = findUnaskedModels(run, input);
      return unaskedModels.length > 0 ? { unaskedModels } : {};
    }
    default:
      return {};
  }
}

const hasDocument = ({ attachments }: ConversationOfRun) =>
  attachments.some((attachment) => mediumOf(attachment) === 'document');

/**
 * Some models order a finished card before they change it, or when they are only asked about it, and pay for
 * the same again.
 */
const WANTS_SOMETHING_ELSE = /\b(?:add|put|insert)\b|^(?:what|which)\b[^.!?]*\?\s*$/i;

/**
 * Returns the first doubt that applies, so a document outranks a message that declines the run,
 * and both outrank the wording.
 */
function findDoubt(run: ConversationOfRun): MessageDoubt | undefined {
  if (hasDocument(run)) return 'document';
  if (parseExecutionIntent(run.message) === 'setup_only') return 'declined';
  // The word "again" lifts only the last doubt. "Add a hat" gives no-new-take, as does "Which one
  // is best?", but "Add it again" gives none. "What is this? Make it blue." gives none either,
  // because the pattern wants the question to end the message.
  const isAgain = /\bagain\b/i.test(run.message);
  return !isAgain && WANTS_SOMETHING_ELSE.test(run.message) ? 'no-new-take' : undefined;
}

/**
 * The node's id is preferred to the attachment's own, and a picture without either is left out.
 */
const findAttachedPictures = ({ attachments }: ConversationOfRun) =>
  attachments
    .filter((attachment) => mediumOf(attachment) === 'image')
    .flatMap(({ nodeId, id }) => nodeId ?? id ?? []);

/**
 * Returns the ids as the call wrote them, for models that the words of the conversation don't
 * name.
 */
function findUnaskedModels(
  { message, conversationHistory, canvasContext }: ConversationOfRun,
  input: unknown,
) {
  const { imageModels, videoModels } = fieldsOf(fieldsOf(canvasContext).capabilities);
  const offered = [imageModels, videoModels].flatMap(readOfferedModels);
  const words = wordsAboutModels(message, conversationHistory);
  const chosen = listOf(fieldsOf(input).updates)
    .map((update) => fieldsOf(fieldsOf(update).patch))
    .flatMap(({ imageModel, videoModel }) => filledTextOf(imageModel ?? videoModel) ?? []);
  // Putting the id last keeps it defined even if the model isn't among the offered ones.
  return chosen.filter((id) => !namesModel(words, { ...findModel(offered, id), id }));
}
