import { pause } from '../../shared/pause.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';
import { wholeCanvas } from './draft.ts';
import type { OpenCanvas } from './open-canvas.ts';
import { isAway, isDamaged, type ProjectLibrary } from './project-library.ts';
import type { StoredProjects } from './stored-projects.ts';

const IS_DAMAGED =
  'The file of your last project is damaged. It was left as it is: put a backup in its place, or delete it in the list of projects.';
const IS_GONE =
  'Your last project is no longer in the library. If its folder was moved, close Morlavex and put it back before you begin anything new.';
const IS_IN_LIST =
  'You began here before your last project was open. It is in the list of projects.';
const COMES_BACK =
  'You began here before your last canvas was open. It comes back when Morlavex starts again.';
const OPENS_LATER = "Your projects can't be reached. The last one opens as soon as they can.";
const TRY_AGAIN_MS = 1000;
/** The most projects to try at the start until one can be opened. */
const MOST_TRIED = 5;

/**
 * Opens the canvas that the account had open last. If the person has already begun on the empty canvas,
 * that one stays, and a message tells where the other one is. Answers whether there was a canvas.
 */
export function createLastCanvas(
  canvas: Canvas,
  library: ProjectLibrary,
  opened: OpenCanvas,
  projects: StoredProjects,
  tell: (sentence: string) => void,
) {
  async function openLastCanvas(accountId: string, isAwaited: () => boolean) {
    const begun = opened.projectId();
    const last = await library.getLastWorkflowId(accountId);
    let isLastDamaged = false;

    function mayShow(otherwise: string) {
      if (!isAwaited()) return false;
      const { nodes, workflowId } = canvas.getState();
      const isUntouched = nodes.length === 0 && !workflowId;
      if (!isUntouched) tell(otherwise);
      return isUntouched;
    }

    /** Answers false when the project is missing or damaged, so that the next one is tried. */
    async function openProject(workflowId: string) {
      try {
        const project = await projects.readToOpen(workflowId);
        if (mayShow(IS_IN_LIST)) await projects.show(project);
        return true;
      } catch (error) {
        if (isAway(error)) throw error;
        if (workflowId === last) isLastDamaged = isDamaged(error);
        return false;
      }
    }

    // Canvases that were never saved before the application ended.
    for (const draft of await library.readUnsaved().catch(() => [])) {
      const { workflowId } = draft;
      const document = wholeCanvas(draft);
      if (workflowId === begun || document.nodes.length === 0) continue;
      // The canvas may have been saved just before the application ended.
      if (workflowId && (await openProject(workflowId))) return true;
      if (!mayShow(COMES_BACK)) return true;
      opened.show(EMPTY_DOCUMENT, {}, workflowId || undefined);
      if ((await opened.restore(document)) && !workflowId) await library.discardDraft('');
      return true;
    }

    if (last && (await openProject(last))) return true;
    const recent = (await library.recent(MOST_TRIED)).filter(({ id }) => id !== begun);
    let isOpen = false;
    for (const { id } of recent) {
      isOpen = id !== last && (await openProject(id));
      if (isOpen) break;
    }
    if (isLastDamaged && isAwaited()) tell(IS_DAMAGED);
    else if (recent.length === 0 && last && isAwaited()) {
      library.clearLastWorkflowId(accountId);
      tell(IS_GONE);
    }
    if (!isOpen && (isLastDamaged || recent.length > 0)) {
      throw new Error('The most recent workflow could not be restored');
    }
    return isOpen;
  }

  /** Tries again while the library can't be reached, since another project must not open in its place. */
  return async function waitForLastCanvas(accountId: string, isAwaited: () => boolean) {
    for (let isTold = false; ; isTold = true) {
      try {
        return await openLastCanvas(accountId, isAwaited);
      } catch (error) {
        if (!isAway(error) || !isAwaited()) throw error;
        if (!isTold) tell(OPENS_LATER);
        await pause(TRY_AGAIN_MS);
      }
    }
  };
}
