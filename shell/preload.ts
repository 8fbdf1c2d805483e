import { contextBridge, ipcRenderer } from 'electron';
import {
  type BrowserAuthPayload,
  channels,
  type MenuActionEvent,
  type PageBridge,
} from '../shared/page-bridge.ts';
import { fromArguments } from './page-settings-argument.ts';

type AuthListener = (payload: BrowserAuthPayload) => void;

const authListeners = new Set<AuthListener>();
let undelivered: BrowserAuthPayload | undefined;

// The shell sends a payload once, perhaps before the page has subscribed.
ipcRenderer.on(channels.browserAuth, (_event, payload: BrowserAuthPayload) => {
  undelivered = payload;
  deliverBrowserAuth();
});

function deliverBrowserAuth() {
  if (!undelivered || authListeners.size === 0) return;
  const payload = undelivered;
  undelivered = undefined;
  for (const listener of authListeners) listener(payload);
  ipcRenderer.send(channels.browserAuthConsumed);
}

function subscribe<Payload>(channel: string, listener: (payload: Payload) => void) {
  const receive = (_event: unknown, payload: Payload) => listener(payload);
  ipcRenderer.on(channel, receive);
  return () => {
    ipcRenderer.removeListener(channel, receive);
  };
}

const bridge: PageBridge = {
  settings: fromArguments(process.argv),
  invoke: (name, payload) => ipcRenderer.invoke(channels.request, name, payload),
  onBrowserAuthTokenEvent(listener) {
    authListeners.add(listener);
    queueMicrotask(deliverBrowserAuth);
    return () => {
      authListeners.delete(listener);
    };
  },
  onMenuAction: (listener) => subscribe<MenuActionEvent>(channels.menuAction, listener),
};

contextBridge.exposeInMainWorld('morlavex', bridge);
