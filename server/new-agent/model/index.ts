import type { ManagedAgentModel } from '../model-parts.ts';
import { createChatModel } from './chat-model.ts';
import { type GatewayCredential, resolveManagedAgentCredential } from './gateway-credential.ts';
import { createGatewayRequest } from './gateway-request.ts';
import type { ManagedModelOptions } from './model-options.ts';

export {
  getNewAgentModelStatus,
  getNewAgentModelStatusForOptions,
  resolveManagedAgentCredential,
} from './gateway-credential.ts';
export {
  getNewAgentStreamOptions,
  type ManagedModelOptions,
  VIDEO_PERCEPTION_MODEL,
} from './model-options.ts';
export { reportedAnswer } from './reported-answer.ts';

interface Wishes {
  /** Whether a refused key may be replaced by a new one. */
  mayRepair?: boolean;
  /** The message for a refusal that gives no reason. */
  failure?: string;
}

export const openManagedModel = (
  credential: GatewayCredential,
  options: ManagedModelOptions,
  { mayRepair, failure }: Wishes = {},
) =>
  createChatModel(
    credential.modelName,
    createGatewayRequest(credential, options, mayRepair),
    failure,
  );

/** Creates the chat model for the steps of one run. */
export async function createManagedAgentModel(
  options: ManagedModelOptions = {},
): Promise<ManagedAgentModel> {
  const credential = await resolveManagedAgentCredential(options);
  const { userId, metadata, headers } = credential;
  return { model: openManagedModel(credential, options), userId, metadata, headers };
}
