// @ts-nocheck This is the page's side: the types here know Node alone.

/**
 * Prepares a page before its own scripts run: web-contents.ts sends this function there as text.
 * `preload` is the application's preload script, wrapped in a function.
 */
export function preparePage(settings, createPlainData, preload) {
  const isMainFrame = window.top === window;
  const post = window[settings.binding];
  delete window[settings.binding];
  if (!isMainFrame) return;

  const { encode, decode } = createPlainData({
    toBase64: (bytes) => bytes.toBase64(),
    fromBase64: (text) => Uint8Array.fromBase64(text),
  });

  // DevTools blocks the page while it receives a message, so a long message is sent in parts

  const PART_LENGTH = 2 ** 16;
  const PAUSE_MS = 10;
  const parts = [];
  let pause;
  let isLeaving = false;

  function tell(kind, ...details) {
    const text = encode([kind, ...details]);
    for (let end = PART_LENGTH; end < text.length + PART_LENGTH; end += PART_LENGTH) {
      const isLast = end >= text.length;
      parts.push((isLast ? '.' : '+') + text.slice(end - PART_LENGTH, end));
    }
    if (pause === undefined || isUnseen()) sendParts();
  }

  /**
   * Whether the page is hidden or being left. Then all parts are sent at once, as the next timer
   * may never run.
   */
  const isUnseen = () => isLeaving || document.hidden;

  function sendParts() {
    clearTimeout(pause);
    do post(parts.shift());
    while (parts.length > 0 && isUnseen());
    pause = parts.length > 0 ? setTimeout(sendParts, PAUSE_MS) : undefined;
  }

  function strict(name, target) {
    return new Proxy(target, {
      get(from, key, receiver) {
        if (typeof key === 'string' && !(key in from) && key !== 'then' && key !== 'toJSON') {
          throw new Error(`${name}.${key} is not built in sandbox/desktop`);
        }
        return Reflect.get(from, key, receiver);
      },
    });
  }

  // Messages between the page and the shell

  const listeners = new Map();
  const waiting = new Map();
  let lastId = 0;

  let begun = '';

  addEventListener(settings.binding, (event) => {
    event.stopImmediatePropagation();
    begun += event.detail.slice(1);
    if (event.detail.startsWith('+')) return;
    const message = begun;
    begun = '';
    const [kind, ...details] = decode(message);
    if (kind === 'event') {
      const [channel, args] = details;
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        // When one listener fails, the others still get the message.
        try {
          listener.call(ipcRenderer, { sender: ipcRenderer, ports: [] }, ...args);
        } catch (error) {
          reportError(error);
        }
      }
    } else if (kind === 'answer') {
      const [id, value] = details;
      waiting.get(id).resolve(value);
      waiting.delete(id);
    } else if (kind === 'refusal') {
      const [id, message] = details;
      waiting.get(id).reject(new Error(message));
      waiting.delete(id);
    } else if (kind === 'shortcuts') {
      [shortcuts] = details;
    }
  });

  const ipcRenderer = strict('ipcRenderer', {
    async invoke(channel, ...args) {
      const id = ++lastId;
      tell('invoke', id, channel, args);
      return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    },
    send(channel, ...args) {
      tell('send', channel, args);
    },
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener(channel, listener) {
      const left = [...(listeners.get(channel) ?? [])];
      const index = left.lastIndexOf(listener);
      if (index >= 0) left.splice(index, 1);
      listeners.set(channel, left);
      return ipcRenderer;
    },
  });

  // The context bridge: copies every value that crosses it, and wraps functions

  function cross(value, seen = new Map()) {
    if (typeof value === 'symbol') return undefined;
    if (value === null || !['object', 'function'].includes(typeof value)) return value;
    if (!seen.has(value)) seen.set(value, crossObject(value, seen));
    return seen.get(value);
  }

  function crossObject(value, seen) {
    if (typeof value === 'function') {
      return (...args) => {
        try {
          return cross(value(...args.map((arg) => cross(arg))));
        } catch (error) {
          throw cross(error);
        }
      };
    }
    if (value instanceof Promise) {
      return value.then(
        (result) => cross(result),
        (error) => {
          throw cross(error);
        },
      );
    }
    if (value instanceof Error) return new Error(value.message);
    if (value instanceof Node || value instanceof Blob) return value;
    const isPlain = Object.prototype.toString.call(value) === '[object Object]';
    if (!isPlain && !Array.isArray(value)) return structuredClone(value);
    const copy = isPlain ? {} : [];
    seen.set(value, copy);
    for (const [key, item] of Object.entries(value)) copy[key] = cross(item, seen);
    return copy;
  }

  function freeze(value) {
    const canFreeze = value && typeof value === 'object' && !ArrayBuffer.isView(value);
    if (canFreeze && !Object.isFrozen(value)) {
      Object.values(Object.freeze(value)).forEach(freeze);
    }
    return value;
  }

  const contextBridge = strict('contextBridge', {
    exposeInMainWorld(key, api) {
      if (Object.hasOwn(window, key)) {
        throw new Error(
          `Cannot bind an API on top of an existing property on the window object: ${key}`,
        );
      }
      Object.defineProperty(window, key, { value: freeze(cross(api)), enumerable: true });
    },
  });

  // The preload script sees the page's window, but what it sets there stays invisible to the page

  const own = Object.create(null);
  const preloadWindow = new Proxy(own, {
    get(_own, key) {
      if (key === 'window' || key === 'self' || key === 'globalThis') return preloadWindow;
      if (key in own) return own[key];
      const value = window[key];
      return typeof value === 'function' && !value.prototype ? value.bind(window) : value;
    },
    has: (_own, key) => key in own || key in window,
  });

  const electron = strict('electron', { contextBridge, ipcRenderer });
  function require(name) {
    if (name === 'electron') return electron;
    throw new Error(`module not found: ${name}`);
  }
  const process = strict('process', {
    ...settings.process,
    contextIsolated: true,
    sandboxed: true,
  });

  // Addresses with the application's own schemes, which the browser can't fetch, are replaced by
  // loopback addresses

  function toReachable(url) {
    const scheme = settings.schemes.find(({ prefix }) => url.startsWith(prefix));
    return scheme ? scheme.address + url.slice(scheme.prefix.length) : url;
  }
  function toGiven(url) {
    const scheme = settings.schemes.find(({ address }) => url.startsWith(address));
    return scheme ? scheme.prefix + url.slice(scheme.address.length) : url;
  }

  const { fetch } = window;
  window.fetch = (resource, options) => {
    if (!(resource instanceof Request)) return fetch(toReachable(String(resource)), options);
    const url = toReachable(resource.url);
    return fetch(url === resource.url ? resource : new Request(url, resource), options);
  };
  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (method, url, ...rest) {
    return open.call(this, method, toReachable(String(url)), ...rest);
  };

  // The browser redirects pictures and videos. Where the page must be able to read them, which
  // `crossorigin` tells, their address itself is replaced.
  const { setAttribute, getAttribute } = Element.prototype;
  const isMedia = (element) =>
    element instanceof HTMLImageElement || element instanceof HTMLMediaElement;
  function adapt(element) {
    const source = getAttribute.call(element, 'src');
    if (source === null || !element.hasAttribute('crossorigin')) return;
    const reachable = toReachable(source);
    if (reachable !== source) setAttribute.call(element, 'src', reachable);
  }
  function set(element, name, value) {
    const isAsked = name === 'src' && element.hasAttribute('crossorigin');
    setAttribute.call(element, name, isAsked ? toReachable(String(value)) : value);
    if (name === 'crossorigin') adapt(element);
  }
  Element.prototype.setAttribute = function (name, value) {
    if (isMedia(this)) set(this, String(name).toLowerCase(), value);
    else setAttribute.call(this, name, value);
  };
  Element.prototype.getAttribute = function (name) {
    const value = getAttribute.call(this, name);
    return value && isMedia(this) ? toGiven(value) : value;
  };
  for (const { prototype } of [HTMLImageElement, HTMLMediaElement]) {
    for (const name of ['src', 'currentSrc', 'crossOrigin']) {
      const property = Object.getOwnPropertyDescriptor(prototype, name);
      Object.defineProperty(prototype, name, {
        ...property,
        get() {
          const value = property.get.call(this);
          return value && toGiven(value);
        },
        ...(property.set && {
          set(value) {
            if (value === null) this.removeAttribute(name);
            else set(this, name.toLowerCase(), value);
          },
        }),
      });
    }
  }

  // A content policy that allows one of these schemes must also allow its loopback address

  const content = Object.getOwnPropertyDescriptor(HTMLMetaElement.prototype, 'content');
  Object.defineProperty(HTMLMetaElement.prototype, 'content', {
    ...content,
    set(value) {
      let policy = String(value);
      for (const { prefix, address } of settings.schemes) {
        const scheme = prefix.replace('//', '');
        policy = policy.replaceAll(` ${scheme}`, ` ${scheme} ${address}`);
      }
      content.set.call(this, policy);
    },
  });

  // Shortcuts: the page's own handlers run first and can keep a shortcut from the menu

  let shortcuts = settings.shortcuts;
  const isMac = settings.process.platform === 'darwin';
  // Shortcuts of the browser that Electron doesn't have, so they are switched off.
  const browserKeys = new RegExp(
    [
      '^(F1|F3|F5|F6|F7|F11|F12)$',
      '^Ctrl\\+Key[DEFGHJKLMNOPQRSTUW]$',
      '^Ctrl\\+Shift\\+Key[A-UWXY]$',
      '^Ctrl\\+.*(Digit\\d|Equal|Minus|NumpadAdd|NumpadSubtract|Tab|F4|F5|PageUp|PageDown)$',
      ...(isMac ? [] : ['^Alt\\+(ArrowLeft|ArrowRight|Home)$']),
    ].join('|'),
  );

  function nameOf({ ctrlKey, metaKey, altKey, shiftKey, code }) {
    const isCommand = isMac ? metaKey : ctrlKey;
    const other = isMac ? ctrlKey && 'Control' : metaKey && 'Super';
    return [isCommand && 'Ctrl', other, altKey && 'Alt', shiftKey && 'Shift', code]
      .filter(Boolean)
      .join('+');
  }

  addEventListener(
    'keydown',
    (event) => {
      const name = nameOf(event);
      const action = shortcuts[name];
      if (action === 'native' || (action === undefined && !browserKeys.test(name))) return;
      let isTaken = false;
      const withhold = event.preventDefault.bind(event);
      Object.defineProperties(event, {
        defaultPrevented: { get: () => isTaken },
        preventDefault: {
          value: () => {
            isTaken = true;
          },
        },
      });
      withhold();
      setTimeout(() => {
        if (!isTaken && action !== undefined) tell('shortcut', action);
      });
    },
    true,
  );

  // The close button: only then the page is asked whether it may be left, not when it follows a
  // link

  if (settings.isCloseWatched) {
    let isFollowingLink = false;
    navigation.addEventListener('navigate', ({ destination }) => {
      isFollowingLink = !destination.sameDocument;
    });
    addEventListener('beforeunload', (event) => {
      if (!isFollowingLink) event.preventDefault();
      isFollowingLink = false;
    });
  }

  // Reports the window's focus and size, which the shell can ask for at any time

  const tellFocus = () => tell('focus', document.hasFocus());
  addEventListener('focus', tellFocus);
  addEventListener('blur', tellFocus);
  addEventListener('resize', () => tell('bounds'));
  addEventListener('visibilitychange', () => tell('bounds'));
  addEventListener('DOMContentLoaded', () => {
    if (!document.title) document.title = settings.title;
  });

  addEventListener('pagehide', () => {
    isLeaving = true;
    tell('leave');
  });

  tell('hello');
  tellFocus();
  if (!preload) return;
  try {
    const module = { exports: {} };
    preload.call(
      module.exports,
      require,
      module,
      module.exports,
      process,
      preloadWindow,
      preloadWindow,
      preloadWindow,
    );
  } catch (error) {
    tell('preload-error', error instanceof Error ? error : new Error(String(error)));
  }
}

/** Runs in pages of the outside browser and reports links with the application's own schemes. */
export function catchLinks({ binding, schemes }) {
  const post = window[binding];
  delete window[binding];
  navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    if (!schemes.some((scheme) => url.startsWith(`${scheme}:`))) return;
    event.preventDefault();
    post(url);
  });
}

/** Writes to the clipboard. `content` holds the data in Base64 for each media type. */
export async function writeClipboard(content) {
  const blobs = Object.entries(content).map(([type, data]) => [
    type,
    new Blob([Uint8Array.fromBase64(data)], { type }),
  ]);
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}

export async function readClipboard() {
  const content = {};
  for (const item of await navigator.clipboard.read({ unsanitized: ['text/html'] })) {
    for (const type of item.types) {
      const bytes = new Uint8Array(await (await item.getType(type)).arrayBuffer());
      content[type] = bytes.toBase64();
    }
  }
  return content;
}
