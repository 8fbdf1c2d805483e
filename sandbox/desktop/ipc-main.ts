/*
 * Keeps the shell's side of the messages that pages send. One-way messages go through `deliver` to
 * any number of listeners, while requests go through `answer` to the single handler in `handlers`,
 * whose result travels back.
 */
import { EventEmitter } from 'node:events';
import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { failOnUnknownParts } from './strict.ts';

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();

class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler) {
    // A handler is replaced only by calling `removeHandler` first.
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler);
  }
  removeHandler(channel: string) {
    handlers.delete(channel);
  }
}

export const ipcMain = failOnUnknownParts('ipcMain', new IpcMain());

export const deliver = (channel: string, event: IpcMainEvent, args: unknown[]) =>
  ipcMain.emit(channel, event, ...args);

/**
 * Calls the handler of a channel. As in Electron, an error reaches the page only as its name and
 * message.
 */
export async function answer(channel: string, event: IpcMainInvokeEvent, args: unknown[]) {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    // Without `await` here, a promise that the handler rejects would leave the function past the
    // `catch`.
    return await handler(event, ...args);
  } catch (error) {
    // The stack is printed here because the new error carries text alone: a `TypeError('x')`
    // becomes "Error invoking remote method 'save': TypeError: x".
    console.error(`Error occurred in handler for '${channel}':`, error);
    throw new Error(`Error invoking remote method '${channel}': ${error}`);
  }
}
