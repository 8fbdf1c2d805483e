/*
 * Asks the user through `dialog.html`, shown in a browser window of its own. Each method of
 * `dialog` checks its options and takes a prepared answer if there is one; otherwise it hands a
 * question to `ask`, which blocks the parent's input while `show` talks with the page over
 * DevTools. `cancelDialog` connects that conversation with `handleClosedDialog`, so closing the
 * window settles the question as well.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import type {
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { app } from './app.ts';
import type { BrowserWindow } from './browser-window.ts';
import { openAppWindow } from './chromium.ts';
import { failOnUnknownParts, refuseUnknownKeys } from './strict.ts';

/** What a dialog's page shows. Its answer is a list of paths or the number of a button. */
type Question =
  | {
      kind: 'message';
      title: string;
      message: string;
      detail: string;
      buttons: string[];
      defaultId: number;
    }
  | {
      kind: 'open' | 'save';
      title: string;
      button: string;
      folder: string;
      name: string;
      extensions: string[];
      canChooseFiles: boolean;
      canChooseSeveral: boolean;
    };

/**
 * What the page sends: a folder to list, in which the subfolder `create` is made first if it is
 * given, or the answer that ends the dialog.
 */
type Request = { folder: string; create?: string } | { answer: string[] | number };

const page = new URL('./dialog.html', import.meta.url).href;
/**
 * Keyed by the target id of the dialog's window.
 */
const cancelDialog = new Map<string, () => void>();

const fileOptions = ['title', 'defaultPath', 'buttonLabel', 'filters', 'properties', 'message'];
const messageOptions = [
  'title',
  'message',
  'detail',
  'buttons',
  'type',
  'defaultId',
  'cancelId',
  'noLink',
];

export const dialog = failOnUnknownParts('dialog', {
  async showOpenDialog(...given: unknown[]): Promise<OpenDialogReturnValue> {
    const [options, parent] = optionsOf<OpenDialogOptions>(given, fileOptions);
    const { properties = ['openFile'] } = options;
    const prepared = takePreparedAnswer<OpenDialogReturnValue>();
    // The prepared values come last and win over the defaults: `{"filePaths":["/tmp"]}` gives
    // `canceled: false`, while `{"canceled":true}` keeps the empty list.
    if (prepared) return { canceled: !prepared.filePaths, filePaths: [], ...prepared };
    const paths = await ask(parent, {
      ...fileQuestion(options, 'Open'),
      kind: 'open',
      canChooseFiles: !properties.includes('openDirectory'),
      canChooseSeveral: properties.includes('multiSelections'),
    });
    // `undefined` means that the window was closed without an answer; an empty list would not
    // count as canceled.
    return { canceled: !paths, filePaths: (paths as string[] | undefined) ?? [] };
  },

  async showSaveDialog(...given: unknown[]): Promise<SaveDialogReturnValue> {
    const [options, parent] = optionsOf<SaveDialogOptions>(given, fileOptions);
    const prepared = takePreparedAnswer<SaveDialogReturnValue>();
    if (prepared) return { canceled: !prepared.filePath, filePath: '', ...prepared };
    const paths = await ask(parent, { ...fileQuestion(options, 'Save'), kind: 'save' });
    const [filePath = ''] = (paths as string[] | undefined) ?? [];
    return { canceled: !paths, filePath };
  },

  async showMessageBox(...given: unknown[]): Promise<MessageBoxReturnValue> {
    const [options, parent] = optionsOf<MessageBoxOptions>(given, messageOptions);
    const { title = app.name, message, detail = '', buttons = ['OK'] } = options;
    const { defaultId = 0, cancelId = 0 } = options;
    const prepared = takePreparedAnswer<MessageBoxReturnValue>();
    if (prepared) return { response: 0, checkboxChecked: false, ...prepared };
    const question = { kind: 'message', title, message, detail, buttons, defaultId } as const;
    const response = await ask(parent, question);
    // `??` rather than `||`, because 0 is the number of the first button. Only a closed window
    // falls back to `cancelId`.
    return { response: (response as number | undefined) ?? cancelId, checkboxChecked: false };
  },
});

/**
 * Is called for other windows' targets too; an id without an entry does nothing.
 */
export const handleClosedDialog = (targetId: string) => cancelDialog.get(targetId)?.();

/** Separates the options from the parent window, which may be given before them. */
function optionsOf<Options extends object>(given: unknown[], known: string[]) {
  // The options are the last argument in both forms: `(window, options)` gives both, `(options)`
  // leaves the parent undefined.
  const [options, parent] = given.toReversed() as [Options, BrowserWindow?];
  refuseUnknownKeys('dialog', options, known);
  return [options, parent] as const;
}

/** Takes the next answer from the file in which tests prepare answers, one JSON object a line. */
function takePreparedAnswer<Answer>(): Partial<Answer> | undefined {
  const file = process.env.MORLAVEX_SANDBOX_DIALOGS;
  if (!file || !existsSync(file)) return undefined;
  const [first, ...rest] = readFileSync(file, 'utf8').split('\n').filter(Boolean);
  if (!first) return undefined;
  // The line is removed before it is parsed, so each answer serves one dialog, even one that isn't
  // valid JSON.
  writeFileSync(file, rest.join('\n'));
  return JSON.parse(first);
}

function fileQuestion(options: OpenDialogOptions | SaveDialogOptions, button: string) {
  const { title = button, buttonLabel = button, defaultPath = '', filters = [] } = options;
  // A relative path such as `a.png` is placed in the downloads folder, or in the home folder where
  // that doesn't exist.
  const path = isAbsolute(defaultPath)
    ? defaultPath
    : join(
        existsSync(app.getPath('downloads')) ? app.getPath('downloads') : app.getPath('home'),
        defaultPath,
      );
  // `/tmp/` opens that folder with no name filled in; `/tmp/a.png` opens `/tmp` and suggests
  // `a.png`.
  const isFolder = defaultPath === '' || defaultPath.endsWith('/');
  return {
    title,
    button: buttonLabel,
    folder: isFolder ? path : dirname(path),
    name: isFolder ? '' : basename(path),
    extensions: filters.flatMap(({ extensions }) => extensions).filter((name) => name !== '*'),
    canChooseFiles: true,
    canChooseSeveral: false,
  };
}

/** Shows the dialog. Its parent window accepts no input until it is answered. */
async function ask(parent: BrowserWindow | undefined, question: Question) {
  parent?.webContents.ignoreInput(true);
  // `finally` also gives the parent its input back when showing the dialog fails.
  return show(question).finally(() => parent?.webContents.ignoreInput(false));
}

async function show(question: Question) {
  const size =
    question.kind === 'message' ? { width: 460, height: 240 } : { width: 720, height: 540 };
  const { id, session } = await openAppWindow(app.getPath('userData'), page, size);
  // A promise settles once, so whichever comes first counts: the page's answer or the closing of
  // its window.
  const answer = new Promise<string[] | number | undefined>((done) => {
    cancelDialog.set(id, () => done(undefined));
    // JSON text is also a JavaScript expression, so quotes and line breaks in file names reach the
    // page's function unchanged.
    const tell = (call: string, value: unknown) =>
      session.send('Runtime.evaluate', { expression: `${call}(${JSON.stringify(value)})` });
    // Has to listen before the binding is added below, or the page's `ready` could be lost and the
    // dialog would stay without its question.
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const request: Request | 'ready' = JSON.parse(payload);
      if (request === 'ready') tell('start', question);
      else if ('answer' in request) done(request.answer);
      else tell('show', list(request.folder, request.create));
    });
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: 'tellShell' }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
  // The page reports that it is ready as soon as it finds the binding.
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setContentsSize', { windowId, ...size });
  const result = await answer;
  // Removed before the page closes, so the closing that follows finds nothing to cancel.
  cancelDialog.delete(id);
  // Fails harmlessly when the user has already closed the window.
  session.send('Page.close').catch(() => {});
  return result;
}

function list(folder: string, create?: string) {
  const path = resolve(folder);
  try {
    // Inside the `try`, so that a name that is already taken comes back as `problem` for the page
    // to receive, and the dialog goes on.
    if (create) mkdirSync(join(path, create));
    // Names with a leading dot are left out, and folders come first: for a file `a` and a folder
    // `b` the comparison gives 1 - 0, which puts `b` ahead.
    const entries = readdirSync(path, { withFileTypes: true })
      .filter(({ name }) => !name.startsWith('.'))
      .map((entry) => ({
        name: entry.name,
        path: join(path, entry.name),
        isFolder: entry.isDirectory(),
      }))
      .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
    // At the root, `dirname` returns the root itself, so `parent` equals `folder` there.
    return { folder: path, parent: dirname(path), entries };
  } catch (error) {
    return { folder: path, parent: dirname(path), entries: [], problem: (error as Error).message };
  }
}
