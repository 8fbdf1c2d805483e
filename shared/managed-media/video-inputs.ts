import type { ClipMeasures } from '../models/source-settings.ts';
import { type InputMedia, parseDataUrl } from './data-urls.ts';

export interface VideoInput {
  type: 'image' | 'video';
  dataUrl: string;
  /** The input is the clip to edit or to extend, so it isn't changed. */
  isSource?: boolean;
}

export interface PreparedVideoInput {
  dataUrl: string;
  measures?: ClipMeasures;
}

export interface VideoInputPreparation {
  /**
   * Converts an input for video models: pictures lose their transparency, reference clips are shortened.
   * For a clip to edit or extend, it also returns the length and size.
   */
  prepareVideoInput?(input: VideoInput): Promise<PreparedVideoInput>;
}

/** Creates a function that reads and converts the inputs of video requests. */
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
