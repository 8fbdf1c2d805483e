/*
 * Exposes the bridge through which the page talks to the shell. Requests are sent with invoke and
 * wait for their answer, while events come the other way through one subscription per event name.
 * The settings are read as the script loads, so without them no bridge is exposed.
 */
import { contextBridge, ipcRenderer } from 'electron';
import type { RequestName } from '../shared/contracts/index.ts';
import {
  channels,
  type PageBridge,
  type PageEvents,
  type PageSubscriptions,
  type PassedRequest,
  pageEvents,
} from '../shared/page-bridge.ts';
import { pageSettingsFromArguments } from './page-settings-argument.ts';

/**
 * Sends a request to the shell and returns the answer. Both are JSON text, which the shell passes
 * on unread.
 */
async function invoke(name: RequestName, payload: string, mayRepeat: boolean) {
  const request: PassedRequest = { name, mayRepeat, payload: new TextEncoder().encode(payload) };
  return new TextDecoder().decode(await ipcRenderer.invoke(channels.request, request));
}

function subscriptionTo<Name extends keyof PageEvents>(name: Name) {
  const { channel, isHeld } = pageEvents[name];
  const listeners = new Set<(payload: PageEvents[Name]) => void>();
  // At most one payload waits, and a newer one replaces it. The wrapping object lets even an
  // undefined payload count as waiting.
  let undelivered: { payload: PageEvents[Name] } | undefined;

  function deliver() {
    if (!undelivered || listeners.size === 0) return;
    const { payload } = undelivered;
    undelivered = undefined;
    for (const listener of listeners) listener(payload);
    // The shell is told only after all listeners have been called.
    if (isHeld) ipcRenderer.send(channels.taken, name);
  }

  ipcRenderer.on(channel, (_event, payload: PageEvents[Name]) => {
    // An event that isn't held is dropped if nobody listens, while a held one waits for the first
    // listener.
    if (!isHeld && listeners.size === 0) return;
    undelivered = { payload };
    deliver();
  });
  return (listener: (payload: PageEvents[Name]) => void) => {
    listeners.add(listener);
    // Waits until the subscribing code has run, so that listeners added together all get the held
    // payload and each caller already has its unsubscribe function.
    queueMicrotask(deliver);
    return () => {
      listeners.delete(listener);
    };
  };
}

const names = Object.keys(pageEvents) as (keyof PageEvents)[];
const subscriptions = Object.fromEntries(names.map((name) => [name, subscriptionTo(name)]));

const bridge: PageBridge = {
  settings: pageSettingsFromArguments(process.argv),
  invoke,
  reportChangesKept: (isKept) => ipcRenderer.send(channels.kept, isKept),
  keepOpen: () => ipcRenderer.send(channels.keepOpen),
  ...(subscriptions as unknown as PageSubscriptions),
};

contextBridge.exposeInMainWorld('morlavex', bridge);
