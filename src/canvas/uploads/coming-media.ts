import { create } from 'zustand';
import { messageOf } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { canvas, useScene } from '../../document/store.ts';
import { showAlert, showNote } from '../../ui/alerts.tsx';
import { project } from '../../workflow/index.ts';
import type { ChangesFor } from '../../workflow/stored-projects.ts';

/** Something on its way onto the canvas. */
export interface ComingMedium {
  /** The node that it will be, or that it goes into. */
  id: string;
  name: string;
  kind: MediaKind;
  /** Where it will stand; nothing for what goes into a card that is there. */
  place?: CanvasPoint;
  /** From 0 to 1; from then on the library prepares it. */
  share: number;
  /** The opening of the canvas that awaits it. */
  openings: number;
  /** The project that awaits it, once that was left. */
  workflowId?: string;
}

/** For whatever project. */
export const useComingMedia = create<{ coming: readonly ComingMedium[] }>(() => ({ coming: [] }));
const { getState, setState } = useComingMedia;

/** What the canvas that is open awaits. */
export function useAwaitedMedia() {
  const openings = useScene((scene) => scene.openings);
  return useComingMedia(({ coming }) => coming).filter((one) => one.openings === openings);
}

/** How much of the file has arrived that goes into this node. */
export const useShareOf = (id: string) =>
  useComingMedia(({ coming }) => coming.find((one) => one.id === id)?.share);

export const isAwaited = (id: string) => getState().coming.some((one) => one.id === id);

export function expectMedia(media: readonly Omit<ComingMedium, 'share' | 'openings'>[]) {
  const { openings } = canvas.getState();
  const expected = media.map((one) => ({ ...one, share: 0, openings }));
  setState(({ coming }) => ({ coming: [...coming, ...expected] }));
}

export const changeComing = (id: string, patch: Partial<ComingMedium>) =>
  setState(({ coming }) => ({
    coming: coming.map((one) => (one.id === id ? { ...one, ...patch } : one)),
  }));

/** They are there, or never will be. */
export const stopExpecting = (ids: readonly string[]) =>
  setState(({ coming }) => ({ coming: coming.filter(({ id }) => !ids.includes(id)) }));

/** Changes the canvas that awaits the medium; one that was left has the change when it opens again. */
export async function changeHome(id: string, changesFor: ChangesFor) {
  const home = getState().coming.find((one) => one.id === id);
  if (home?.openings === canvas.getState().openings) {
    canvas.edit(changesFor(canvas.getDocument()));
  } else if (home?.workflowId) {
    await project.changeLeft(home.workflowId, changesFor).catch((error) => {
      const isDeleted = error.code === 'NOT_FOUND';
      if (!isDeleted) showAlert(`${home.name} is not in its project. ${messageOf(error)}`);
    });
  }
}

/** What is on its way belongs to its project, also when that is left and opened again. */
export const keepComingWithProjects = () =>
  canvas.subscribe(({ openings, workflowId }, before) => {
    if (openings === before.openings || getState().coming.length === 0) return;
    const coming = getState().coming.map((one) => {
      const home = one.openings === before.openings ? before.workflowId : one.workflowId;
      const isBack = home !== undefined && home === workflowId;
      return { ...one, workflowId: home, openings: isBack ? openings : one.openings };
    });
    setState({ coming });
    // An empty canvas is no project that one could open again.
    const lost = coming.filter((one) => one.openings === before.openings && !one.workflowId);
    if (lost.length === 0) return;
    const hasSound = lost.some(({ kind }) => kind === 'audio');
    showNote(
      `Files still on their way will be in the history.${hasSound ? ' Add sounds again.' : ''}`,
    );
  });
