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
  /** Whether the account service may be asked for a new key. */
  mayRepair?: boolean;
  /** For a refusal that says nothing itself. */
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

/** A chat model for the steps of one run. */
export async function createManagedAgentModel(
  options: ManagedModelOptions = {},
): Promise<ManagedAgentModel> {
  const credential = await resolveManagedAgentCredential(options);
  const { userId, metadata, headers } = credential;
  return { model: openManagedModel(credential, options), userId, metadata, headers };
}
