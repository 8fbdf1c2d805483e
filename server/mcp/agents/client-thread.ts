import { Worker } from 'node:worker_threads';
import { Failure } from '../../../shared/failure.ts';
import type { McpClientManager } from '../endpoint/index.ts';

type Work = {
  [Name in keyof McpClientManager]: { name: Name; args: Parameters<McpClientManager[Name]> };
}[keyof McpClientManager];

export interface ClientCall {
  work: Work;
  /** Hashes of earlier tokens, by which our own entries are recognised. */
  formerTokens: readonly string[];
}

export type ClientAnswer = { value: unknown } | { error: string };

/**
 * Reads and changes the configuration files of other agents in a worker thread. Some agents keep
 * megabytes of history in theirs, and this process also answers the window.
 */
export function createMcpClientThread(formerTokens: () => readonly string[]): McpClientManager {
  let worker: Worker | undefined;
  /** The calls without an answer, in the order in which the worker answers them. */
  const waiting: PromiseWithResolvers<unknown>[] = [];

  function open() {
    const opened = new Worker(new URL('./client-worker.ts', import.meta.url));
    opened.on('message', (answer: ClientAnswer) => {
      const call = waiting.shift();
      if ('error' in answer) call?.reject(new Failure(answer.error));
      else call?.resolve(answer.value);
    });
    opened.on('error', (error) => {
      worker = undefined;
      for (const call of waiting.splice(0)) call.reject(error);
    });
    opened.unref();
    return opened;
  }

  function ask(work: Work) {
    const call = Promise.withResolvers<unknown>();
    waiting.push(call);
    worker ??= open();
    worker.postMessage({ work, formerTokens: formerTokens() } satisfies ClientCall);
    return call.promise;
  }

  return {
    list: (...args) => ask({ name: 'list', args }) as ReturnType<McpClientManager['list']>,
    set: (...args) => ask({ name: 'set', args }) as ReturnType<McpClientManager['set']>,
    async reconcile(...args) {
      const [ids] = args;
      if (ids.length > 0) await ask({ name: 'reconcile', args });
    },
  };
}
