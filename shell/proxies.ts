import type { ChildProcess } from 'node:child_process';
import { session } from 'electron';
import { fieldsOf } from '../shared/fields.ts';

/** Tells the process, whenever it asks, through which proxy the window would reach an address. */
export function answerProxyQuestions(child: ChildProcess) {
  child.on('message', async (message) => {
    const { findProxyFor } = fieldsOf(message);
    if (typeof findProxyFor !== 'string') return;
    const found = await session.defaultSession.resolveProxy(findProxyFor).catch(() => 'DIRECT');
    // The process may have ended meanwhile, and wants no answer then.
    child.send({ proxyFor: findProxyFor, found }, () => {});
  });
  return child;
}
