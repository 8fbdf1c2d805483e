import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { asObject, fieldsOf } from '../../../shared/fields.ts';
import { readBeforeReplacing, readJson, writeJson } from '../../utils/files.ts';

interface OpenReservation {
  /** Of the use that it was made for. */
  requestId: string;
  userId: string;
}

type Reservations = Record<string, OpenReservation>;

function read(path: string): Reservations {
  try {
    return (asObject(readBeforeReplacing(path, readJson)) ?? {}) as Reservations;
  } catch (error) {
    console.warn('[AI Image Tool] The open uses could not be read:', messageOf(error));
    return {};
  }
}

/**
 * The uses that were taken off an allowance and have no result yet. They are on disk, so that a killed
 * process doesn't cost anybody a use.
 */
export function openReservations(libraryDir: string) {
  const path = join(libraryDir, 'image-tool-reservations.json');
  let open = read(path);
  /** Nobody works with these any more: an earlier process has left them behind, or a lost connection. */
  const left = new Set(Object.keys(open));

  function change(next: Reservations) {
    open = next;
    try {
      writeJson(path, open);
    } catch (error) {
      // The tool itself works without this.
      console.warn('[AI Image Tool] The open uses were not kept:', messageOf(error));
    }
  }

  function settle(reservationId: string) {
    left.delete(reservationId);
    const { [reservationId]: _, ...others } = open;
    change(others);
  }

  return {
    keep: (reservationId: string, reservation: OpenReservation) =>
      change({ ...open, [reservationId]: reservation }),
    settle,
    leave: (reservationId: string) => left.add(reservationId),
    leftOf: (userId: string) =>
      [...left].flatMap((reservationId) => {
        const { requestId, userId: owner } = fieldsOf(open[reservationId]);
        return owner === userId ? [{ reservationId, requestId: String(requestId) }] : [];
      }),
  };
}
