import { type ServiceAnswer, startLocalService } from '../../shared/testing/local-service.ts';
import { installManagedProviderBootstrap } from '../services/providers/managed-provider-credentials.ts';

export const managedSession = (baseUrl: string, apiKey: string, userId = 'ada') => ({
  managedProvider: {
    ...({ status: 'ready', baseUrl, userId } as const),
    credentials: { chat: { apiKey }, media: { apiKey: `media-${apiKey}` } },
  },
});

/** What the gateway says when a model has spoken. */
export const spoken = (content: unknown): ServiceAnswer => ({
  body: { choices: [{ message: { content } }] },
});

/**
 * A model gateway that gives the answers one after the other, then "Hello". The account service
 * beside it has signed somebody in with the key "old", repairs it as "new", and says whether the
 * assistant's data agreement is accepted.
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
