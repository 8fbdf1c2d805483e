import { Failure } from '../failure.ts';

/** A film in the best quality has less. */
export const LARGEST_DOWNLOAD = 4 * 1024 ** 3;

/** Ends in an error where a service sends without end. Also for code that runs in the page. */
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
