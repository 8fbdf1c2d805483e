import type { ManagedMediaModel } from '../morlavex-managed-models.ts';
import type { ImageModelEntry, VideoModelEntry } from './types.ts';

type ImageRow = Omit<
  ImageModelEntry,
  'provider' | 'supportsImageToImage' | 'supportsMultiImage' | 'maxInputImages'
> & {
  /** The most pictures that the model takes; 0 for one that works from words alone. */
  inputs: number;
};

/** Creates the catalog entries of a provider's image models from their short form. */
export const imageModels = (provider: string, rows: ImageRow[]): ImageModelEntry[] =>
  rows.map(({ inputs, ...row }) => ({
    ...row,
    provider,
    supportsImageToImage: inputs > 0,
    supportsMultiImage: inputs > 1,
    maxInputImages: inputs,
  }));

type VideoRow = Pick<
  VideoModelEntry,
  'id' | 'name' | 'aliases' | 'capabilityModelId' | 'durations' | 'resolutions' | 'aspectRatios'
> & {
  takes: ('text' | 'image' | 'frames')[];
  references?: { images?: number; videos?: number; audios?: number; total?: number };
  offers: ('lock' | 'extend' | 'edit' | 'audio')[];
  /** Set only for models whose entry must say explicitly that they don't support it. */
  supportsReferenceImages?: false;
  supportsVideoExtend?: false;
  supportsVideoEdit?: false;
};

export const videoModels = (provider: string, rows: VideoRow[]): VideoModelEntry[] =>
  rows.map(({ takes, references = {}, offers, ...row }) => ({
    ...row,
    provider,
    supportsTextToVideo: takes.includes('text'),
    supportsImageToVideo: takes.includes('image'),
    supportsMultiImage: takes.includes('frames'),
    ...(references.images && {
      supportsReferenceImages: true,
      maxReferenceImages: references.images,
    }),
    ...(references.videos && {
      supportsReferenceVideos: true,
      maxReferenceVideos: references.videos,
    }),
    ...(references.audios && {
      supportsReferenceAudios: true,
      maxReferenceAudios: references.audios,
    }),
    ...(references.total && { maxTotalReferences: references.total }),
    ...(offers.includes('lock') && { locksAspectRatioToInput: true }),
    ...(offers.includes('extend') && { supportsVideoExtend: true }),
    ...(offers.includes('edit') && { supportsVideoEdit: true }),
    ...(offers.includes('audio') && { supportsAudio: true }),
  }));

/** The fields of a managed model that its catalog entry repeats. */
export const managed = ({ id, name, capabilityModelId }: ManagedMediaModel) => ({
  id,
  name,
  capabilityModelId,
});

/** The list of all whole numbers of seconds from the first to the last. */
export const seconds = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);
