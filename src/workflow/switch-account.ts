import { EMPTY_DOCUMENT } from '../document/document.ts';
import { createLastCanvas } from './last-canvas.ts';
import { takeEmptyStart } from './last-project.ts';
import type { ProjectParts } from './project-parts.ts';

/** Changes the canvas with the account, without losing anything of the previous one. */
export function createAccountSwitch(parts: ProjectParts) {
  const { canvas, library, tell, store, opened, saves, projects, requests } = parts;
  const { getState, setState } = store;
  const openLastCanvas = createLastCanvas(canvas, library, opened, projects, tell);

  /** Opens the last canvas of another account, or an empty one after signing out. */
  async function switchAccount(accountId: string | undefined) {
    if (accountId === getState().accountId) return;
    const isAwaited = requests.begin();
    // The session may have ended by itself, with work that is not in the draft yet.
    opened.keep();
    setState({ accountId, isOpening: true, hadCanvas: undefined, decideOnLoss: undefined });
    opened.show(EMPTY_DOCUMENT);
    let hadCanvas: boolean | undefined;
    try {
      if (accountId && !takeEmptyStart()) hadCanvas = await openLastCanvas(accountId, isAwaited);
    } catch (error) {
      console.error('Failed to restore last workflow:', error);
    } finally {
      if (getState().accountId === accountId) setState({ isOpening: false, hadCanvas });
    }
  }

  /** Saves everything. Answers false when the latest changes exist only in this window. */
  async function storeAllChanges() {
    await saves.saveAll();
    return opened.keep();
  }

  const askAboutLoss = () =>
    new Promise<boolean>((decide) => {
      const decideOnLoss = (isAccepted: boolean) => {
        setState({ decideOnLoss: undefined });
        decide(isAccepted);
      };
      setState({ decideOnLoss });
    });

  return {
    switchAccount,
    storeAllChanges,

    /** Called before signing out. Answers false when the person wants to stay. */
    async prepareSignOut() {
      const isLeaving = (await storeAllChanges()) || (await askAboutLoss());
      if (isLeaving) await switchAccount(undefined);
      return isLeaving;
    },
  };
}
