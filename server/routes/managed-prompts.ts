import { type Request, Router } from 'express';
import { sanitizeUntrustedErrorMessage } from '../../shared/browser-safe-error.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { filledTextOf, textOf } from '../../shared/fields.ts';
import { loggingFailures } from './logged-failures.ts';

/** Routes with which the managed models analyse pictures and improve prompts. */
export function managedPromptRoutes() {
  const routes = Router();
  routes.post(
    '/analyze-image',
    loggingFailures('[Agent Analyze Image] error:', async (request, response) => {
      const { imageUrl, prompt, modelName, model } = request.body ?? {};
      if (!imageUrl) {
        response.status(400).json({ error: 'Image URL is required' });
        return;
      }
      const options = { modelName: modelName || model, ...signInOf(request) };
      const question = filledTextOf(prompt);
      const { analyzeImageWithAgentModel } = await import('../new-agent/tools/perception.ts');
      response.json(
        await analyzeImageWithAgentModel(textOf(imageUrl), question, options)
          .catch(unlessUnreachable)
          .catch(safely),
      );
    }),
  );
  routes.post(
    '/improve-prompt',
    loggingFailures(
      '[Agent Improve Prompt] error:',
      async (request, response) => {
        const signIn = signInOf(request);
        if (!signIn.idToken) {
          throw new Failure('Sign in to improve prompts', {
            code: 'AUTH_REQUIRED',
            statusCode: 401,
          });
        }
        const { improvePromptWithAgent } = await import('../new-agent/improve-prompt.ts');
        response.json(await improvePromptWithAgent(request.body, signIn).catch(unlessUnreachable));
      },
      { ownStatus: true },
    ),
  );
  return routes;
}

/** The sign-in data of a request: the shell sends them in the body, a browser in the headers. */
function signInOf(request: Request<unknown>) {
  const { idToken, timezone } = request.body ?? {};
  const bearer = (request.get('authorization') ?? '').replace(/^Bearer\s*/i, '');
  return {
    idToken: textOf(idToken) || bearer.trim(),
    timezone: textOf(timezone) || textOf(request.get('x-morlavex-timezone')),
  };
}

/** Replaces the message "fetch failed" by one that people understand. */
function unlessUnreachable(cause: Failure): never {
  if (messageOf(cause) !== 'fetch failed') throw cause;
  throw new Failure("Couldn't reach the model. Check your connection and try again.", { cause });
}

/** Cleans the error message, since the gateway's text may contain a key. */
function safely(cause: Failure): never {
  const { statusCode } = cause;
  const fallback = 'Image analysis failed';
  const message = sanitizeUntrustedErrorMessage(messageOf(cause), { statusCode, fallback });
  throw new Failure(message, { cause });
}
