/*
 * Cleans the provider's details of a generated video and finds them again in the library's
 * description files. New and stored records go through the same normalizer, so blank texts and
 * unknown fields are dropped in both directions.
 */
import { parse } from 'node:path';
import { textOf } from '../../../shared/fields.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';
import { listSidecars, readIfSound } from '../library/library-sidecar.ts';

const TEXT_FIELDS = [
  'apiModelId',
  'providerTaskId',
  'providerTaskKind',
  'interactionId',
  'draftId',
  'generatedAt',
] as const;

/** The record with only its known fields; undefined without a provider and a model. */
export function normalizeProviderGenerationMetadata(
  value: unknown,
): ProviderGeneration | undefined {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return undefined;
  const given = value as Record<string, unknown>;
  const [providerId, modelId] = [textOf(given.providerId), textOf(given.modelId)];
  if (!providerId || !modelId) return undefined;
  // Blank texts are left out altogether, so the result has no key for them.
  const texts = TEXT_FIELDS.map((field) => [field, textOf(given[field])]).filter(
    ([, text]) => text,
  );
  return {
    providerId,
    modelId,
    ...Object.fromEntries(texts),
    ...(typeof given.statefulEditable === 'boolean' && {
      statefulEditable: given.statefulEditable,
    }),
  };
}

/**
 * The time is set after the spread, so it replaces one that the record brings along. Without a
 * provider or a model the result is undefined.
 */
export const createProviderGenerationMetadata = (
  record: Omit<ProviderGeneration, 'generatedAt'>,
): ProviderGeneration | undefined =>
  normalizeProviderGenerationMetadata({ ...record, generatedAt: new Date().toISOString() });

/** The provider's details of a library video, from its description. */
export function readProviderGenerationForLibraryVideo(address: unknown, videosDir: string) {
  // `/library/videos/vid_1.mp4?t=123` loses its query here, then gives the file name `vid_1.mp4`
  // and the id `vid_1`. An address that isn't a string becomes an empty path and fails the next
  // test.
  const [path = ''] = typeof address === 'string' ? address.split('?', 1) : [];
  if (!path.startsWith('/library/videos/')) return undefined;
  const filename = path.slice(path.lastIndexOf('/') + 1);
  const ownId = parse(filename).name;
  if (!ownId) return undefined;
  // A Set keeps the order of insertion, so the description named after the video is tried first
  // and isn't read again with the others.
  for (const id of new Set([ownId, ...listSidecars(videosDir)])) {
    const sidecar = readIfSound(videosDir, id);
    // The description with the video's own id counts even without a `filename`; another one has to
    // name exactly this file.
    if (id !== ownId && sidecar?.filename !== filename) continue;
    const generation = normalizeProviderGenerationMetadata(sidecar?.providerGeneration);
    if (generation) return generation;
  }
  return undefined;
}
