import { Failure } from '../../../shared/failure.ts';

/** Several times what any model says in one step; one that goes on for ever would fill memory and disk. */
export const LONGEST_ANSWER = 2_000_000;

export const endless = () =>
  new Failure('The model sent more than anybody can use', { code: 'ANSWER_TOO_LARGE' });

/** The data of each event of an event stream, as soon as it is whole. */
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
    // Searched from its beginning with each piece, a long line would hold up the whole process.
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
