import type { ClipMeasures } from '../models/source-settings.ts';
import { type InputMedia, parseDataUrl } from './data-urls.ts';

export interface VideoInput {
  type: 'image' | 'video';
  dataUrl: string;
  /** The clip to edit or to extend, which has to stay as it is. */
  isSource?: boolean;
}

export interface PreparedVideoInput {
  dataUrl: string;
  measures?: ClipMeasures;
}

export interface VideoInputPreparation {
  /**
   * Makes an input as video models take it: pictures without transparency, references of a few
   * seconds. Of a source it tells the measures.
   */
  prepareVideoInput?(input: VideoInput): Promise<PreparedVideoInput>;
}

/** Reads the inputs of clips, ready for their model. */
export const createVideoInputReader =
  (
    readInput: (value: string) => Promise<InputMedia>,
    { prepareVideoInput }: VideoInputPreparation,
  ) =>
  async (
    value: string,
    kind: Omit<VideoInput, 'dataUrl'>,
  ): Promise<InputMedia & { measures?: ClipMeasures }> => {
    const media = await readInput(value);
    if (!prepareVideoInput) return media;
    const dataUrl = `data:${media.mediaType};base64,${media.base64}`;
    const { dataUrl: prepared, measures } = await prepareVideoInput({ ...kind, dataUrl });
    return { ...(prepared === dataUrl ? media : parseDataUrl(prepared)), measures };
  };
