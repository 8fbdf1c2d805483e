const CACHE = 'morlavex-pwa-v1';
const START_PAGE = '/index.html';
/** The list of the build's files, which Vite writes. */
const BUILD_FILES = '/build-files.json';
const APP_SHELL = [
  '/',
  START_PAGE,
  '/site.webmanifest',
  '/apple-touch-icon.png',
  '/android-chrome-192x192.png',
  '/android-chrome-512x512.png',
  '/sounds/Game UI.mp3',
  '/sounds/Mouse Click.mp3',
  '/sounds/Tech Gadget.mp3',
  '/sounds/Tok.mp3',
];

self.addEventListener('install', (event) => {
  self.skipWaiting();
  event.waitUntil(keepShell());
});

async function keepShell() {
  const cache = await caches.open(CACHE);
  await keepBuildFiles(cache).catch(() => {});
  await cache.addAll(APP_SHELL);
}

/** Keeps all scripts, styles and fonts. Older ones stay, for tabs that are still open with them. */
async function keepBuildFiles(cache) {
  const answer = await fetch(BUILD_FILES, { cache: 'no-store' });
  const parts = Object.values(await answer.json());
  const files = parts.flatMap(({ file, css = [], assets = [] }) => [file, ...css, ...assets]);
  const wanted = new Set(files.filter((file) => /\.(js|css|woff2)$/.test(file)));
  const isKept = await Promise.all([...wanted].map((file) => cache.match(`/${file}`)));
  await cache.addAll([...wanted].filter((_, place) => !isKept[place]).map((file) => `/${file}`));
  return parts.filter(({ isEntry }) => isEntry).map(({ file }) => file);
}

/** Keeps a newer start page, once everything that it needs is there. */
async function keepStartPage(response) {
  const cache = await caches.open(CACHE);
  const page = await response.clone().text();
  const kept = await cache.match(START_PAGE);
  if ((await kept?.text()) === page) return;
  const entries = await keepBuildFiles(cache);
  if (entries.every((file) => page.includes(file))) await cache.put(START_PAGE, response);
}

self.addEventListener('activate', (event) => {
  event.waitUntil(removeOlderCaches().then(() => self.clients.claim()));
});

async function removeOlderCaches() {
  const names = await caches.keys();
  await Promise.all(names.filter((name) => name !== CACHE).map((name) => caches.delete(name)));
}

self.addEventListener('fetch', (event) => {
  const { request } = event;
  const { origin, pathname } = new URL(request.url);
  if (request.method !== 'GET' || origin !== self.location.origin) return;
  // The page looks for a newer build, each time at an address of its own.
  if (request.cache === 'no-store') return;
  if (pathname.startsWith('/api/') || pathname.startsWith('/library/')) return;
  event.respondWith(request.mode === 'navigate' ? openPage(event) : fetchAndKeep(event));
});

const isPage = (response) => response.headers.get('Content-Type')?.startsWith('text/html');

async function openPage(event) {
  try {
    const response = await fetch(event.request);
    if (response.ok && isPage(response)) {
      event.waitUntil(keepStartPage(response.clone()).catch(() => {}));
    }
    return response;
  } catch {
    return answerOffline(START_PAGE);
  }
}

async function fetchAndKeep(event) {
  const { request } = event;
  const response = await fetch(request).catch(() => undefined);
  // The server of a newer build has no files of an older one, and may answer its start page instead.
  if (!response?.ok || isPage(response)) {
    return (await caches.match(request)) ?? response ?? Response.error();
  }
  // The cache refuses parts of a file, such as a sound's first bytes.
  if (response.status !== 206) event.waitUntil(keep(request, response.clone()));
  return response;
}

async function keep(request, response) {
  const cache = await caches.open(CACHE);
  await cache.put(request, response);
}

const answerOffline = async (request) => (await caches.match(request)) ?? Response.error();
