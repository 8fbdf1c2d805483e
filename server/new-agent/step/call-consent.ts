import { findModel, readOfferedModels } from '../../../shared/agent/model-choice.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import {
  namesModel,
  readTurnConsent,
  wordsAboutModels,
} from '../../../shared/agent/turn-consent.ts';
import { fieldsOf, filledTextOf, listOf } from '../../../shared/fields.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** What the person's message says about a call that costs money, deletes work or changes who is paid. */
export function describeConsent(
  run: Pick<AgentRunRecord, 'message' | 'conversationHistory' | 'canvasContext'>,
  { toolName, input }: Pick<AgentToolCall, 'toolName' | 'input'>,
): Pick<AgentToolCall, 'consent' | 'unaskedModels'> {
  switch (toolName) {
    case 'queueNodes':
    case 'deleteNodes':
      return { consent: readTurnConsent(run.message, listOf(run.canvasContext.nodes)) };
    case 'updateNodes': {
      const unaskedModels = findUnaskedModels(run, input);
      return unaskedModels.length > 0 ? { unaskedModels } : {};
    }
    default:
      return {};
  }
}

function findUnaskedModels(
  {
    message,
    conversationHistory,
    canvasContext,
  }: Pick<AgentRunRecord, 'message' | 'conversationHistory' | 'canvasContext'>,
  input: unknown,
) {
  const { imageModels, videoModels } = fieldsOf(fieldsOf(canvasContext).capabilities);
  const offered = [imageModels, videoModels].flatMap(readOfferedModels);
  const words = wordsAboutModels(message, conversationHistory);
  const chosen = listOf(fieldsOf(input).updates)
    .map((update) => fieldsOf(fieldsOf(update).patch))
    .flatMap(({ imageModel, videoModel }) => filledTextOf(imageModel ?? videoModel) ?? []);
  return chosen.filter((id) => !namesModel(words, { ...findModel(offered, id), id }));
}
