import type { Page } from 'playwright-core';

/** Presses keys one right after the other, before any timer, frame or late event of the page. */
export const pressAtOnce = (page: Page, ...keys: string[]) =>
  page.evaluate(`(async () => {
    for (const pressed of ${JSON.stringify(keys)}) {
      const target = document.activeElement;
      const key = pressed.replace('Control+', '');
      const options = { key, ctrlKey: key !== pressed, bubbles: true, cancelable: true };
      const ofClipboard = { 'Control+c': 'copy', 'Control+v': 'paste' }[pressed];
      if (ofClipboard) {
        const clipboardData = new DataTransfer();
        target.dispatchEvent(new ClipboardEvent(ofClipboard, { ...options, clipboardData }));
      } else if (target.dispatchEvent(new KeyboardEvent('keydown', options))) {
        if (key.length === 1) document.execCommand('insertText', false, key);
        else if (key === 'Enter') target.click();
        else if (key === 'Escape') [...document.querySelectorAll(':popover-open')].at(-1)?.hidePopover();
      }
      // React answers each key in microtasks.
      for (let i = 0; i < 50; i += 1) await null;
    }
  })()`);
