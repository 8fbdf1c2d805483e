import { type Message, textOf } from '../messages.ts';

/** A card as the system prompt describes it. */
export interface ShownCard {
  id: string;
  type: string;
  title: string;
  /** The short number on the card. */
  callout: string;
  prompt: string;
  /** Whether the prompt is shown to its end. */
  isWhole: boolean;
  hasResult: boolean;
  model?: string;
}

export type ShownCanvas = ReturnType<typeof readShownCanvas>;

const TEXT = /"(?:[^"\\]|\\.)*"/.source;

/** What a model can read of the canvas and of its default models in the system prompt. */
export function readShownCanvas(messages: readonly Message[]) {
  const told = textOf(messages.find(({ role }) => role === 'system'));
  const listed = /^Canvas nodes:\n((?:- .*\n)*)/m.exec(told)?.[1] ?? '';
  const cards = listed.split('\n').flatMap((line): ShownCard | [] => {
    const [, id = '', type = '', rest = ''] = /^- (\S+): (\w+(?: Trim)?)(.*)$/.exec(line) ?? [];
    if (!id) return [];
    const prompt = textAfter(' prompt=', rest);
    return {
      id,
      type,
      title: textAfter(' ', rest),
      callout: / callout=(\S+)/.exec(rest)?.[1] ?? '',
      prompt,
      isWhole: !rest.endsWith(' (cut off)'),
      hasResult: rest.includes(' result=present'),
      model: / model=(\S+)/.exec(rest)?.[1],
    };
  });
  const [, image = '', video = ''] = /default: (\S+) for images, (\S+) for videos/.exec(told) ?? [];
  return { cards, defaults: { Image: image, Video: video } };
}

/** The first quoted text that directly follows these characters. */
function textAfter(start: string, line: string) {
  const [, text = '""'] = new RegExp(`${start}(${TEXT})`).exec(line) ?? [];
  return String(JSON.parse(text));
}
