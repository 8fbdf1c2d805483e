import { Failure } from '../../../shared/failure.ts';
import { type Fields, lookUp, lowerCaseOf } from '../../../shared/fields.ts';
import { findImageModel } from '../../../shared/providers.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { type KieTaskOrder, runKieTask } from './order.ts';

const LONGEST_WAIT_MS = 5 * 60_000;

interface KieImageModel {
  label: string;
  /**
   * Kie's names of the model: for text alone, and for editing pictures if that is a different one.
   */
  names: [string, string?];
  /** The field for input pictures, and whether it is sent even without any. */
  pictures?: string;
  wantsPictures?: boolean;
  /** The aspect ratio to send for ratios that the catalog doesn't list. */
  otherRatio: string;
  /** The default aspect ratio, if it differs from `otherRatio`. */
  usualRatio?: string;
  hasResolution?: boolean;
  fields?: Fields;
}

const nanoBanana = (name: string, label: string): KieImageModel => ({
  label,
  names: [name],
  pictures: 'image_input',
  wantsPictures: true,
  otherRatio: 'auto',
  hasResolution: true,
  fields: { output_format: 'png' },
});

const seedream = (tier: string, label: string): KieImageModel => ({
  label,
  pictures: 'image_urls',
  otherRatio: '1:1',
  usualRatio: '16:9',
  names: [`seedream/5-${tier}-text-to-image`, `seedream/5-${tier}-image-to-image`],
  fields: { quality: 'basic', output_format: 'png' },
});

/** The image models. Their aspect ratios and the number of input pictures are in the catalog. */
const MODELS: Record<string, KieImageModel> = {
  'kie-gpt-image-2': {
    label: 'Kie GPT Image 2',
    names: ['gpt-image-2-text-to-image', 'gpt-image-2-image-to-image'],
    pictures: 'input_urls',
    otherRatio: 'auto',
  },
  'nano-banana-2': nanoBanana('nano-banana-2', 'Kie Nano Banana 2'),
  'kie-nano-banana-pro': nanoBanana('nano-banana-pro', 'Kie Nano Banana Pro'),
  'kie-nano-banana-2-lite': {
    label: 'Kie Nano Banana 2 Lite',
    names: ['nano-banana-2-lite'],
    otherRatio: 'auto',
    pictures: 'image_urls',
    wantsPictures: true,
  },
  'kie-grok-imagine-image-2-0': {
    label: 'Kie Grok Imagine Image 2.0',
    otherRatio: '3:2',
    names: ['grok-imagine-image-2-0/text-to-image'],
  },
  'kie-gpt-image-1-5': {
    label: 'Kie GPT Image 1.5',
    names: ['gpt-image/1.5-text-to-image', 'gpt-image/1.5-image-to-image'],
    pictures: 'input_urls',
    otherRatio: '1:1',
    fields: { quality: 'medium' },
  },
  'kie-seedream-5-lite': seedream('lite', 'Kie Seedream 5 Lite'),
  'kie-seedream-5-pro': seedream('pro', 'Kie Seedream 5 Pro'),
};
/** The limits of models that are no longer in the catalog. */
const UNLISTED = { aspectRatios: ['1:1', '2:3', '3:2'], maxInputImages: 16 };
const RESOLUTIONS = ['1K', '2K', '4K'];

const idOf = (modelId?: string) => findImageModel(modelId)?.id ?? lowerCaseOf(modelId);

export const isKieImageModel = (modelId: string) => lookUp(MODELS, idOf(modelId)) !== undefined;

type ImageOrder = Order<ImageAdapterRequest>;

export const generateKieImage = (request: ImageOrder) =>
  runKieTask(toKieImageTask(request), { ...request, limitMs: LONGEST_WAIT_MS });

export function toKieImageTask(request: ImageOrder): KieTaskOrder {
  const { modelId, prompt = '', imageBase64Array = [], aspectRatio, resolution } = request;
  const id = idOf(modelId);
  const entry = lookUp(MODELS, id);
  if (!entry) throw new Failure(`Unsupported Kie curated image model: ${modelId || '(empty)'}`);
  const { label, names, pictures, wantsPictures, otherRatio, usualRatio, hasResolution } = entry;
  const { aspectRatios, maxInputImages = 0 } = findImageModel(id) ?? UNLISTED;
  const given = imageBase64Array.filter(Boolean);
  if (given.length > 0 && !pictures) throw new Failure(`${label} supports text-to-image only.`);
  const taken = given.slice(0, maxInputImages);
  const ratio = aspectRatios.find((one) => one === (aspectRatio || usualRatio) && one !== 'Auto');
  const size = RESOLUTIONS.find((one) => one === resolution) ?? RESOLUTIONS[0];
  return {
    label,
    model: (taken.length > 0 && names[1]) || names[0],
    fields: {
      prompt,
      aspect_ratio: ratio ?? otherRatio,
      ...entry.fields,
      ...(hasResolution && { resolution: size }),
      ...(pictures && (wantsPictures || taken.length > 0) && { [pictures]: taken }),
    },
  };
}
