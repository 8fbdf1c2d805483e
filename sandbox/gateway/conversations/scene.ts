import type { Fields } from '../../http/call.ts';
import { type Message, textOf } from '../messages.ts';

/** A generation that has ended. */
interface Job {
  nodeId: string;
  status: string;
  resultUrls?: string[];
  error?: string;
}

export type Situation = ReturnType<typeof readSituation>;

/** What a model can read from its request: the state of the canvas and the results of its calls. */
export function readSituation(messages: readonly Message[]) {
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
    /** All messages of the user, with their attachments. */
    asked,
    /** The address of the clip attached to the last message. */
    clip: /videoUrl: (\S+)\.(?:\s|$)/.exec(asked.at(-1) ?? '')?.[1],
    /** The id under which the last attached file can be used on the canvas. */
    attachment: /^Attached (?:canvas image|\w+): .*? nodeId: (\S+)\. /m.exec(
      asked.at(-1) ?? '',
    )?.[1],
    /** The text of the project's first document. */
    document: /--- BEGIN PROJECT DOC .*\n((?:.|\n)*?)\n--- END/.exec(canvas)?.[1],
    /** The result of the last call that analysed a picture or clip. */
    analysis: last?.analysis,
    /** The ids of the image nodes that have a result. */
    pictures: [...canvas.matchAll(/^- (\S+): Image\b.* result=present/gm)].map(([, id]) => id!),
    nodes: [...canvas.matchAll(/^- (\S+): \w+.* status=/gm)].map(([, id]) => id!),
    /** The id of a node, found by the name that the model gave it. */
    node: (clientRef: string) => String(created[clientRef] ?? clientRef),
    jobs: (Array.isArray(evidence) ? evidence : []).flatMap(({ jobs }) => jobs as Job[]),
    /** The error of the last call, if it failed. */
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
