import { type BrowserContextOptions, chromium } from 'playwright-core';
import { findBrowser } from '../../sandbox/desktop/find-browser.ts';
import { giveHands } from './give-hands.ts';
import { FEWER_PROCESSES } from './plain-drawing.ts';

/** The switches for drawing without a graphics card, as the application's window does. */
const DRAWN_BY_PROCESSOR = ['--disable-gpu-compositing', ...FEWER_PROCESSES];

export async function launchBrowser(drawing = DRAWN_BY_PROCESSOR) {
  await giveHands();
  return chromium.launch({
    executablePath: findBrowser(),
    args: [
      '--autoplay-policy=no-user-gesture-required',
      '--use-angle=swiftshader',
      '--enable-unsafe-swiftshader',
      '--disable-gpu-process-crash-limit',
      ...drawing,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  });
}

/** Opens an empty page in a browser of its own. The server of what is shown there is closed with it. */
export async function openPage(server: { close(): void }, options?: BrowserContextOptions) {
  const browser = await launchBrowser();
  const page = await browser.newPage(options);
  return {
    page,
    async close() {
      await browser.close();
      server.close();
    },
  };
}
