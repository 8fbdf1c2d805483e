/*
 * Reads the state of xAI's background tasks and turns it into the app's task records. A failure
 * that xAI reports about the task itself becomes a record with an error, while other trouble with
 * the question is thrown, so the two aren't confused. `picturesIn` also serves answers that
 * contain their pictures directly. `xaiTaskEnded` words the final error from such a record.
 */
import type { Failure } from '../../../shared/failure.ts';
import { fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import {
  finishedWithoutResult,
  isPassingTrouble,
  taskEnded,
  tellsRefusedContent,
} from '../../../shared/services/follow-task.ts';
import { requireOrdered } from '../../../shared/services/paid-request.ts';
import type { GeneratedMedia, ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { askXai, reasonIn, type XaiAnswer } from './api.ts';

/** The kinds of tasks, which are also part of their paths. */
type XaiTaskKind = 'images' | 'videos';

export interface XaiTask extends ProviderTaskRecord {
  providerState: string;
  raw: XaiAnswer;
}

/** The state of a task. */
export async function readXaiTask(kind: XaiTaskKind, id: string, apiKey: string): Promise<XaiTask> {
  const what = kind === 'videos' ? 'video' : 'image';
  const label = `xAI ${what} status`;
  // Without a body, `askXai` sends a plain question and not a paid order. The id is encoded so
  // that a slash in it can't change the path.
  const raw = await askXai(`/${kind}/${encodeURIComponent(id)}`, { apiKey, label }).catch(
    (error: Failure): XaiAnswer => {
      if (tellsRefusedContent(error))
        throw taskEnded(describeWithheld(what, ', but charges for it'));
      // From here the refusal is treated like an answer with the status "failed", and its message
      // becomes the `errorMessage` below.
      if (isAboutTask(error)) return { ...fieldsOf(error.providerError), status: 'failed' };
      throw error;
    },
  );
  const media = kind === 'videos' ? [raw.video] : listOf(raw.data);
  // An entry without an address yields an empty list, which `flatMap` drops.
  const resultUrls = media.flatMap((one) => (fieldsOf(one).url as string) || []);
  // An answer without a status is judged by its content: with an address it is done, without one
  // it is pending.
  const providerState = String(raw.status || (resultUrls.length > 0 ? 'done' : 'pending'));
  const task = { providerState, raw };
  if (providerState === 'failed' || providerState === 'expired') {
    const errorMessage = reasonIn(raw) || `xAI ${what} ${providerState}`;
    return { status: 'error', ...task, errorMessage };
  }
  // States that aren't known here, such as "queued", count as pending too.
  if (providerState !== 'done') return { status: 'pending', ...task };
  if (resultUrls.length > 0) {
    // `media` can be longer than `resultUrls`: two pictures, one of them withheld without an
    // address, give one address but two entries.
    const media = kind === 'images' ? { media: picturesIn(raw) } : {};
    return { status: 'success', ...task, resultUrls, ...media };
  }
  // The task is done but has no address. A moderation mark on the answer or on one of its results
  // explains this, and without a mark it is an error of its own.
  if (![raw, ...media].some(isWithheld)) {
    throw finishedWithoutResult(`xAI ${what} completed but returned no ${what} URL`);
  }
  return { status: 'error', ...task, errorMessage: describeWithheld(what) };
}

/** Whether xAI tells with a refusal of the question that the task itself has failed. */
const isAboutTask = ({ statusCode, providerError }: Failure) =>
  !isPassingTrouble(statusCode) && /^imagine:/.test(textOf(fieldsOf(providerError).type));

/**
 * Only an explicit `false` counts, so an answer without this field isn't taken as withheld.
 */
const isWithheld = (media: unknown) => fieldsOf(media).respect_moderation === false;

const describeWithheld = (what: string, charge = '') =>
  `xAI held this ${what} back by its content rules${charge}. Change the prompt or references and try again.`;

/** The pictures of an answer. Pictures that xAI withholds keep their position. */
export function picturesIn({ data }: XaiAnswer): GeneratedMedia[] {
  const pictures = listOf(data).map(fieldsOf);
  // The first picture is undefined when the list is empty.
  requireOrdered(pictures[0], 'xAI returned no image results.');
  return pictures.map((picture) => {
    // This comes first, since a withheld picture may have neither data nor an address and would
    // otherwise fail the whole answer.
    if (isWithheld(picture)) return { withheld: describeWithheld('image') };
    const encoded = textOf(picture.b64_json);
    if (encoded) return { bytes: Buffer.from(encoded, 'base64'), extension: 'jpg' };
    return { url: requireOrdered(textOf(picture.url), 'xAI returned no image data.') };
  });
}

/** Makes the error for a task that has ended without a result. */
export const xaiTaskEnded =
  (kind: XaiTaskKind) =>
  ({ providerState, raw, errorMessage }: XaiTask) =>
    taskEnded(
      providerState === 'done'
        ? errorMessage!
        : [`xAI ${kind === 'videos' ? 'video' : 'image'} ${providerState}`, reasonIn(raw)]
            .filter(Boolean)
            .join(': '),
    );
