/*
 * Declares the requests for the asset library and for the media history, including saving,
 * importing and deleting media. Small helpers keep the media types and whole numbers alike across
 * the contracts.
 */
import type {
  AssetHistoryItem,
  AssetHistoryPage,
  LibraryAsset,
  MediaSaveResult,
} from '../library-documents.ts';
import {
  anyObject,
  type Done,
  type Kinds,
  once,
  type RequestContracts,
  repeatable,
  typed,
} from './request.ts';

/**
 * The answer to both saving and updating an asset, so a caller gets the stored asset back either
 * way.
 */
export interface SavedAsset extends Done {
  asset: LibraryAsset;
}

const mediaType = ({ z }: Kinds) => z.enum(['images', 'videos', 'audios']);
/**
 * Zero is valid, as for the first face or an offset at the start; negative numbers and fractions
 * are refused.
 */
const wholeNumber = ({ z }: Kinds) => z.int().min(0);

/**
 * Names must be unique across all request tables: they are spread into one object, where a later
 * entry would silently replace an earlier one of the same name.
 */
export const libraryRequests = {
  'list-library-assets': {
    payload: anyObject,
    answer: typed<LibraryAsset[]>(),
    delivery: repeatable,
  },
  'save-library-asset': {
    payload: anyObject,
    answer: typed<SavedAsset>(),
    delivery: { ...once, isPaidOrder: true },
  },
  'update-library-asset': {
    payload: (kinds) =>
      kinds.fields({
        assetId: kinds.filledText,
        sourceImageUrl: kinds.filledText,
        faceIndex: wholeNumber(kinds),
        prompt: kinds.text.optional(),
        specifics: kinds.text.optional(),
      }),
    answer: typed<SavedAsset>(),
    delivery: once,
  },
  'delete-library-asset': {
    payload: ({ fields, filledText }) => fields({ assetId: filledText }),
    answer: typed<Done>(),
    delivery: once,
  },
  'list-media-history': {
    // The answer is either a plain list or a page, so callers must tell the two apart before
    // reading it.
    payload: (kinds) =>
      kinds.fields({
        type: mediaType(kinds),
        limit: wholeNumber(kinds).optional(),
        offset: wholeNumber(kinds).optional(),
      }),
    answer: typed<AssetHistoryItem[] | AssetHistoryPage>(),
    delivery: repeatable,
  },
  'save-media': {
    payload: (kinds) =>
      kinds.fields({
        type: mediaType(kinds),
        data: kinds.filledText,
        prompt: kinds.text.optional(),
        isListed: kinds.z.boolean().optional(),
      }),
    answer: typed<MediaSaveResult>(),
    delivery: once,
  },
  'import-image-url': {
    // Needs an absolute address, because `URL.canParse` without a base refuses a relative one.
    payload: ({ fields, text, webAddress }) => fields({ url: webAddress, prompt: text.optional() }),
    answer: typed<MediaSaveResult>(),
    delivery: once,
  },
  'delete-media': {
    payload: (kinds) => kinds.fields({ type: mediaType(kinds), assetId: kinds.filledText }),
    answer: typed<Done>(),
    delivery: repeatable,
  },
} satisfies RequestContracts;
