import type { Account } from '../cloud/account.ts';
import type { AccountFile } from '../cloud/account-file.ts';
import { MODELS_BY_SCOPE } from '../cloud/managed-access.ts';
import { type Call, Refusal } from '../http/call.ts';

export type Callers = ReturnType<typeof createCallers>;

/** Identifies callers by the gateway keys that the account service has issued. */
export function createCallers(accounts: AccountFile) {
  function ownerOf(call: Call) {
    const owner = accounts.findGatewayKey(call.bearer);
    if (!owner) throw new Refusal(401, 'Authentication Error, Invalid proxy server token passed');
    call.notes.user = owner.account.email;
    return owner;
  }
  return {
    identify: (call: Call): Account => ownerOf(call).account,

    /** The account that sends a generation. Fails when its key doesn't allow the model. */
    admit(call: Call, model: unknown, prompt: unknown): Account {
      const { account, scope } = ownerOf(call);
      Object.assign(call.notes, { model, prompt });
      if (!MODELS_BY_SCOPE[scope].includes(String(model))) {
        throw new Refusal(403, `key not allowed to access model. Tried to access ${model}`, {
          type: 'key_model_access_denied',
        });
      }
      return account;
    },
  };
}

export const describeRefusal = ({ status, message, fields }: Refusal) => ({
  error: { message, type: 'invalid_request_error', param: null, code: String(status), ...fields },
});
