import { EventEmitter } from 'node:events';
import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { strict } from './strict.ts';

type Handler = (event: IpcMainInvokeEvent, ...args: unknown[]) => unknown;

const handlers = new Map<string, Handler>();

class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler) {
    if (handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    }
    handlers.set(channel, handler);
  }
  removeHandler(channel: string) {
    handlers.delete(channel);
  }
}

export const ipcMain = strict('ipcMain', new IpcMain());

export const deliver = (channel: string, event: IpcMainEvent, args: unknown[]) =>
  ipcMain.emit(channel, event, ...args);

/** Fails with the text that the page gets: of an error only its name and message cross. */
export async function answer(channel: string, event: IpcMainInvokeEvent, args: unknown[]) {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return await handler(event, ...args);
  } catch (error) {
    console.error(`Error occurred in handler for '${channel}':`, error);
    throw new Error(`Error invoking remote method '${channel}': ${error}`);
  }
}
