import { type ServiceAnswer, startLocalService } from '../../shared/testing/local-service.ts';
import { installManagedProviderBootstrap } from '../services/providers/managed-provider-credentials.ts';

export const managedSession = (baseUrl: string, apiKey: string, userId = 'ada') => ({
  managedProvider: {
    ...({ status: 'ready', baseUrl, userId } as const),
    credentials: { chat: { apiKey }, media: { apiKey: `media-${apiKey}` } },
  },
});

/** The gateway's answer with a model's text. */
export const spoken = (content: unknown): ServiceAnswer => ({
  body: { choices: [{ message: { content } }] },
});

/**
 * Starts a model gateway that gives the listed answers in turn and then "Hello", and an account
 * service. A user is signed in with the key "old"; repairing it returns the key "new". `accepted`
 * says whether the user has accepted the assistant's data agreement.
 */
export async function startManagedServices(
  answers: ServiceAnswer[] = [],
  { accepted = true } = {},
) {
  const gateway = await startLocalService(() => answers.shift() ?? spoken('Hello'));
  const account = await startLocalService(({ path }) => ({
    body: path.endsWith('consent') ? { accepted } : managedSession(gateway.url, 'new'),
  }));
  const context = { idToken: 'token', backendBaseUrl: account.url };
  installManagedProviderBootstrap(managedSession(gateway.url, 'old'), context);
  return {
    gateway,
    account,
    context,
    async [Symbol.asyncDispose]() {
      await gateway[Symbol.asyncDispose]();
      await account[Symbol.asyncDispose]();
    },
  };
}
