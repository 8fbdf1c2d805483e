import type { Fields } from '../../http/loopback-server.ts';
import { type Message, textOf } from '../messages.ts';

/** A generation that has ended. */
interface Job {
  nodeId: string;
  status: string;
  resultUrls?: string[];
}

export type Scene = ReturnType<typeof readScene>;

/** What a model can know from its request: the canvas, and what its calls have brought about. */
export function readScene(messages: readonly Message[]) {
  const canvas = textOf(messages.find(({ role }) => role === 'system'));
  const results = messages.filter(({ role }) => role === 'tool').map((one) => parse(textOf(one)));
  const created = Object.assign({}, ...results.map(({ createdNodeIds }) => createdNodeIds));
  const settled = messages.findLast(
    (message) => message.role === 'user' && /settled.*\n\[/.test(textOf(message)),
  );
  const evidence = settled ? parse(textOf(settled).replace(/^[^\n]*\n/, '')) : [];
  const last = results.at(-1);
  const asked = messages.filter(({ role }) => role === 'user').map(textOf);
  return {
    /** What the person has said so far, with what was attached to it. */
    asked,
    /** The clip that was attached last. */
    clip: /videoUrl: (\S+)\.(?:\s|$)/.exec(asked.at(-1) ?? '')?.[1],
    /** The first document of the project. */
    document: /--- BEGIN PROJECT DOC .*\n((?:.|\n)*?)\n--- END/.exec(canvas)?.[1],
    /** What the last call has found out about a picture or a clip. */
    analysis: last?.analysis,
    /** The ids of the nodes on the canvas that have a picture. */
    pictures: [...canvas.matchAll(/^- (\S+): Image\b.* result=present/gm)].map(([, id]) => id!),
    nodes: [...canvas.matchAll(/^- (\S+): \w+.* status=/gm)].map(([, id]) => id!),
    /** A node by the name that the model gave it. */
    node: (clientRef: string) => String(created[clientRef] ?? clientRef),
    jobs: (Array.isArray(evidence) ? evidence : []).flatMap(({ jobs }) => jobs as Job[]),
    /** Why the last call came to nothing. */
    refusal: last?.ok === false ? String(last.error) : undefined,
  };
}

function parse(text: string): Fields {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}
