import { Failure } from '../../../shared/failure.ts';

/**
 * The limit for one answer, several times longer than any normal one. An endless answer would fill
 * memory and disk.
 */
export const LONGEST_ANSWER = 2_000_000;

export const endless = () =>
  new Failure('The model sent more than anybody can use', { code: 'ANSWER_TOO_LARGE' });

/** Reads the data of each event in an event stream, as soon as the event is complete. */
export async function* readServerEvents(body: ReadableStream<Uint8Array>, onBytes?: () => void) {
  const decoder = new TextDecoder();
  let rest = '';
  let data: string[] = [];
  let size = 0;
  for await (const bytes of body) {
    onBytes?.();
    const text = decoder.decode(bytes, { stream: true });
    rest += text;
    size += text.length;
    if (size > LONGEST_ANSWER) throw endless();
    // Split only when a line is complete. Searching a long line again with each piece would block
    // the process.
    if (!text.includes('\n')) continue;
    const lines = rest.split('\n');
    rest = lines.pop()!;
    for (const line of lines.map((one) => one.replace(/\r$/, ''))) {
      if (line.startsWith('data:')) data.push(line.slice('data:'.length).trimStart());
      if (line) continue;
      size = rest.length;
      if (!data.length) continue;
      yield data.join('\n');
      data = [];
    }
  }
}
