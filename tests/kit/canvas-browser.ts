import { type BrowserContextOptions, chromium } from 'playwright-core';
import { findBrowser } from '../../sandbox/desktop/find-browser.ts';
import { serveCanvasPage } from './canvas-page.ts';
import { giveHands } from './give-hands.ts';
import { FEWER_PROCESSES, removeBlur } from './plain-drawing.ts';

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

/** Opens a browser with only the canvas, showing a prepared one, for example `canvas=inputs`. */
export async function openCanvasPage(
  query: string,
  { initScript = '', ...options }: BrowserContextOptions & { initScript?: string } = {},
) {
  const server = await serveCanvasPage();
  const browser = await launchBrowser();
  const page = await browser.newPage({
    viewport: { width: 1200, height: 800 },
    reducedMotion: 'reduce',
    ...options,
  });
  await removeBlur(page);
  await page.addInitScript(initScript);

  async function open(wanted: string) {
    await page.goto(`${server.url}?${wanted}`);
    await page.getByTestId('canvas-background').waitFor();
    await page.evaluate('prepared = canvas.getDocument()');
  }
  await open(query);

  return {
    page,
    open,
    /** Restores the prepared canvas, which is much faster than loading the page again. */
    async reset() {
      await page.keyboard.press('Escape');
      await page.evaluate('canvas.open(prepared)');
      // A menu that is still fading out could be mistaken for the next one.
      await page.waitForFunction('!document.querySelector("[role=menu]")');
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
