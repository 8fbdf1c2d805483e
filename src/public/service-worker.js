const CACHE = 'morlavex-pwa-v1';
const START_PAGE = '/index.html';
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
  event.waitUntil(caches.open(CACHE).then((cache) => cache.addAll(APP_SHELL)));
});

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
  event.respondWith(
    request.mode === 'navigate'
      ? fetch(request).catch(() => answerOffline(START_PAGE))
      : fetchAndKeep(event),
  );
});

async function fetchAndKeep(event) {
  const { request } = event;
  try {
    const response = await fetch(request);
    // The cache refuses parts of a file, such as a sound's first bytes.
    if (response.ok && response.status !== 206) event.waitUntil(keep(request, response.clone()));
    return response;
  } catch {
    return answerOffline(request);
  }
}

async function keep(request, response) {
  const cache = await caches.open(CACHE);
  await cache.put(request, response);
}

const answerOffline = async (request) => (await caches.match(request)) ?? Response.error();
