export interface ProviderKeyField {
  key: string;
  label: string;
  placeholder: string;
}

export interface ProviderDefinition {
  id: string;
  name: string;
  keyFields: ProviderKeyField[];
  /** The provider's own page on which a user makes a key. */
  consoleUrl: string;
}

/** In every list of options the first one is the default; an empty list means no such setting. */
interface ModelEntry {
  id: string;
  name: string;
  provider: string;
  /** Further ids that find this entry; some name a variant that the provider serves apart. */
  aliases?: string[];
  capabilityModelId?: string;
  resolutions: string[];
  aspectRatios: string[];
}

/** What the quality control can show; it doesn't compile without a face for each. */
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
