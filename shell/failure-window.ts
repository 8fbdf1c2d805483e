/*
 * Shows a startup error in a window of its own. The page is built as a string and loaded from a
 * data URL, so it needs neither the backend nor a file. The window is returned while the page is
 * still loading.
 */
import { BrowserWindow } from 'electron';

/** Opens a window that shows why the application could not start. */
export function openFailureWindow(displayName: string, icon: string, message: string) {
  const title = `${displayName} Startup Error`;
  const window = new BrowserWindow({
    width: 760,
    height: 420,
    title,
    icon,
    webPreferences: { contextIsolation: true, nodeIntegration: false, sandbox: true },
  });
  // The styles contain `#`, which would end the data URL's content early if it weren't encoded.
  window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(failurePage(title, message))}`);
  return window;
}

const failurePage = (title: string, message: string) => `<!doctype html>
<meta charset="utf-8">
<title>${title}</title>
<style>
  body { margin: 0; padding: 40px; background: #050505; color: #e5e5e5; font: 15px/1.5 system-ui, sans-serif; }
  h1 { margin: 0 0 16px; font-size: 22px; font-weight: 600; }
  pre { margin: 0 0 16px; padding: 16px; border-radius: 8px; background: #171717; color: #fca5a5; white-space: pre-wrap; overflow-wrap: anywhere; }
  p { margin: 0; color: #a3a3a3; }
</style>
<h1>Backend failed to start</h1>
<pre>${message.replaceAll('<', '&lt;')}</pre>
<p>Try restarting the app. If it continues, check terminal logs.</p>
`;
