import type { Page } from 'playwright-core';
import { listAssetHistory } from '../../server/services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../../server/services/library/library-dir.ts';
import { fillHistory } from '../fixtures/library.ts';
import { type Application, createProfile, signUp, startApplication } from '../kit/application.ts';
import { traceFrames } from './frames.ts';
import { meanAndWorst, measure, print } from './report.ts';

const ITEMS = 10_000;
const PAGES = 50;

/** Looks through all that somebody has made in months, in the window of the real application. */
export async function benchHistory() {
  const profile = await createProfile();
  let application: Application | undefined;
  try {
    await fillHistory(profile.libraryDir, ITEMS);
    // Like a library that has grown in the application, which notes what it adds.
    listAssetHistory({ ...mediaFoldersOf(profile.libraryDir), type: 'images', limit: 1 });
    application = await startApplication(profile);
    const { window } = application;
    await signUp(window);
    const open = async () => {
      await window.getByTestId('toolbar-history').click();
      const picture = window.getByTestId('history-item').locator('img[src]').first();
      await picture.evaluate((image) => (image as unknown as { decode(): Promise<void> }).decode());
    };
    await measure('opening the history of 10,000 pictures', open);
    await scroll(window, 'scrolling from the newest');
    await measure(`going on by ${PAGES} pages`, () => goOn(window));
    await scroll(window, 'scrolling from there');
  } finally {
    await application?.stop();
    await profile.remove();
  }
}

const LIST = `document.querySelector('[data-testid="history-items"]')`;

/** Down and up again, as fast as a wheel turns. */
async function scroll(window: Page, what: string) {
  const gesture = `(i) => ${LIST}.scrollBy(0, i < 90 ? 60 : -60)`;
  print(`${what}, work for a frame`, meanAndWorst(await traceFrames(window, gesture)));
}

/** Each page comes once its end is in sight. */
const goOn = (window: Page) =>
  window.evaluate(`(async () => {
    const list = ${LIST};
    for (let page = 0; page < ${PAGES}; page += 1) {
      const { scrollHeight } = list;
      list.scrollTop = scrollHeight;
      while (list.scrollHeight === scrollHeight) await new Promise(requestAnimationFrame);
    }
  })()`);
