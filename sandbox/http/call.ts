import type { IncomingMessage } from 'node:http';

const LARGEST_BODY = 128 * 1024 * 1024;

export type Fields = Record<string, unknown>;
export type Handler = (call: Call) => unknown;

/**
 * A group of routes with the same format for errors. A route is written "POST /things/:id" or "GET
 * /files/*path".
 */
export interface Area {
  routes: Record<string, Handler>;
  wordRefusal?: (refusal: Refusal) => Fields;
}

/** The error that a handler throws to refuse a request. */
export class Refusal extends Error {
  readonly status: number;
  readonly fields: Fields;
  readonly headers: Record<string, string>;

  constructor(
    status: number,
    message: string,
    fields: Fields = {},
    headers: Record<string, string> = {},
  ) {
    super(message);
    this.status = status;
    this.fields = fields;
    this.headers = headers;
  }
}

/** The result of a handler that answers something other than JSON with status 200. */
export class Answer {
  readonly status: number;
  readonly headers: Record<string, string>;
  readonly body: string | Uint8Array | AsyncIterable<string | Uint8Array>;

  constructor(body: Answer['body'], headers: Record<string, string> = {}, status = 200) {
    this.body = body;
    this.headers = headers;
    this.status = status;
  }
}

/** A request. Its body is read only when the handler asks for it. */
export class Call {
  readonly query: URLSearchParams;
  readonly params: Record<string, string>;
  /** Details of this request that tests can read at `GET /sandbox/requests`. */
  readonly notes: Fields = {};
  readonly #request: IncomingMessage;

  constructor(request: IncomingMessage, query: URLSearchParams, params: Record<string, string>) {
    this.#request = request;
    this.query = query;
    this.params = params;
  }

  header(name: string) {
    return String(this.#request.headers[name.toLowerCase()] ?? '').trim();
  }

  get bearer() {
    return /^Bearer +(\S+)$/i.exec(this.header('authorization'))?.[1] ?? '';
  }

  async bytes() {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of this.#request) {
      size += chunk.length;
      if (size > LARGEST_BODY) throw new Refusal(413, 'The request is too large');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  async json(): Promise<Fields> {
    const text = (await this.bytes()).toString('utf8');
    try {
      const body: unknown = JSON.parse(text || '{}');
      if (body && typeof body === 'object' && !Array.isArray(body)) return body as Fields;
    } catch {}
    throw new Refusal(400, 'The request body is not a JSON object');
  }

  async urlEncoded() {
    return new URLSearchParams((await this.bytes()).toString('utf8'));
  }

  async multipart() {
    const headers = { 'content-type': this.header('content-type') };
    const bytes = await this.bytes();
    try {
      return await new Response(new Uint8Array(bytes), { headers }).formData();
    } catch {
      throw new Refusal(400, 'The request body is not a multipart form');
    }
  }
}
