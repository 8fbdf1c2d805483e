import { Failure } from '../failure.ts';

/** The size limit for downloads, in bytes. A film in the best quality is smaller. */
export const LARGEST_RESULT_BYTES = 4 * 1024 ** 3;

/** Passes a response body on, and fails once it is larger than the limit. Also runs in the page. */
export function boundedBody(body: ReadableStream<Uint8Array>, largest: number) {
  let size = 0;
  return body.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform(part, controller) {
        size += part.length;
        if (size <= largest) return controller.enqueue(part);
        controller.error(
          new Failure('The service sent more than anybody can use', { code: 'ANSWER_TOO_LARGE' }),
        );
      },
    }),
  );
}
