import { messageOf } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { createAccountStore } from '../../backend/kept-for-account.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { canvas, useScene } from '../../document/store.ts';
import { showNote, showOutcome } from '../../ui/alerts.tsx';
import { changeHome, followHome, type Home } from '../../workflow/home.ts';
import type { ChangesFor } from '../../workflow/stored-projects.ts';

/** A medium on its way to the canvas. */
export interface PendingMedium extends Home {
  /** The id that its node will have, or the id of the empty card that it goes into. */
  id: string;
  name: string;
  kind: MediaKind;
  /**
   * Where its node will stand; undefined for a medium that goes into an existing card, and until the
   * place is chosen.
   */
  place?: CanvasPoint;
  /** The size that its node will have, as far as that is known. */
  size?: { width: number; height: number };
  /** The uploaded share, from 0 to 1. After that, the library still prepares the file. */
  share: number;
}

/** The media on their way, for all projects. */
export const usePendingMedia = createAccountStore<{ coming: readonly PendingMedium[] }>(() => ({
  coming: [],
}));
const { getState, setState } = usePendingMedia;

/** The media on their way to the open canvas. */
export function useCanvasPendingMedia() {
  const openings = useScene((scene) => scene.openings);
  return usePendingMedia(({ coming }) => coming).filter((one) => one.openings === openings);
}

/** The uploaded share of the file that goes into this node; undefined when there is none. */
export const useUploadShare = (id: string) =>
  usePendingMedia(({ coming }) => coming.find((one) => one.id === id)?.share);

export const isMediumPending = (id: string) => getState().coming.some((one) => one.id === id);

export function addPendingMedia(media: readonly Omit<PendingMedium, 'share' | 'openings'>[]) {
  const { openings } = canvas.getState();
  const expected = media.map((one) => ({ ...one, share: 0, openings }));
  setState(({ coming }) => ({ coming: [...coming, ...expected] }));
}

export const changePendingMedium = (id: string, patch: Partial<PendingMedium>) =>
  setState(({ coming }) => ({
    coming: coming.map((one) => (one.id === id ? { ...one, ...patch } : one)),
  }));

/** Called when the media have arrived or have failed. */
export const removePendingMedia = (ids: readonly string[]) =>
  setState(({ coming }) => ({ coming: coming.filter(({ id }) => !ids.includes(id)) }));

/** Changes the project that the medium belongs to, whether it is open or not. */
export async function changeProjectOfMedium(id: string, changesFor: ChangesFor) {
  const medium = getState().coming.find((one) => one.id === id);
  if (!medium) return;
  const changing = changeHome(medium, changesFor).catch((error) => {
    throw new Error(`${medium.name} is not in its project. ${messageOf(error)}`);
  });
  await showOutcome(changing);
}

/**
 * Remembers the project of each medium when the person leaves it, and assigns the medium to the canvas
 * again when the person comes back.
 */
export const keepPendingMediaWithProjects = () =>
  canvas.subscribe((now, before) => {
    if (now.openings === before.openings || getState().coming.length === 0) return;
    const coming = getState().coming.map((one) => ({ ...one, ...followHome(one, now, before) }));
    setState({ coming });
    // A canvas that was never saved can't be opened again.
    const lost = coming.filter((one) => one.openings === before.openings && !one.workflowId);
    if (lost.length === 0) return;
    const hasSound = lost.some(({ kind }) => kind === 'audio');
    showNote(
      `Files still on their way will be in the history.${hasSound ? ' Add sounds again.' : ''}`,
    );
  });
