export interface ProviderKeyField {
  key: string;
  label: string;
  placeholder: string;
}

export interface ProviderDefinition {
  id: string;
  name: string;
  keyFields: ProviderKeyField[];
  /** The page of the provider where people create a key. */
  consoleUrl: string;
}

/** The first entry of each list of options is the default. An empty list means no such setting. */
interface ModelEntry {
  id: string;
  name: string;
  provider: string;
  /** Other ids of this model. Some stand for a variant that the provider offers separately. */
  aliases?: string[];
  capabilityModelId?: string;
  resolutions: string[];
  aspectRatios: string[];
}

/** The image qualities. The control for them needs a label for each. */
export type ImageQuality = 'low' | 'medium';

export interface ImageModelEntry extends ModelEntry {
  supportsImageToImage: boolean;
  supportsMultiImage: boolean;
  maxInputImages: number;
  supportsVariations?: boolean;
  supportsTransparentBackground?: boolean;
  qualities?: ImageQuality[];
  recommended?: boolean;
}

export interface VideoModelEntry extends ModelEntry {
  supportsTextToVideo: boolean;
  supportsImageToVideo: boolean;
  supportsMultiImage: boolean;
  supportsReferenceImages?: boolean;
  maxReferenceImages?: number;
  supportsReferenceVideos?: boolean;
  maxReferenceVideos?: number;
  supportsReferenceAudios?: boolean;
  maxReferenceAudios?: number;
  maxTotalReferences?: number;
  locksAspectRatioToInput?: boolean;
  supportsVideoExtend?: boolean;
  supportsVideoEdit?: boolean;
  supportsAudio?: boolean;
  durations: number[];
}
