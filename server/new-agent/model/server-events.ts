/** The data of each event of an event stream, as soon as it is whole. */
export async function* readServerEvents(body: ReadableStream<Uint8Array>) {
  const decoder = new TextDecoder();
  let rest = '';
  let data: string[] = [];
  for await (const bytes of body) {
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n');
    rest = lines.pop()!;
    for (const line of lines.map((one) => one.replace(/\r$/, ''))) {
      if (line.startsWith('data:')) data.push(line.slice('data:'.length).trimStart());
      if (line || !data.length) continue;
      yield data.join('\n');
      data = [];
    }
  }
}
