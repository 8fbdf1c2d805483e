/*
 * Has Gemini draw a new picture of an asset alone, based on a source picture and a distilled
 * prompt. The category selects the instructions and the shape of the picture. The source is
 * resolved first, then the prompt is put together and sent with it, and the answer is converted to
 * PNG. A failure of the service is turned into a message for the user that keeps the details of
 * the original error.
 */
import { Failure, messageOf } from '../../../shared/failure.ts';
import { tellGenerationError } from '../../../shared/generation-error.ts';
import type { AssetCategory } from '../../../shared/library-documents.ts';
import { openPicture } from '../../utils/pictures.ts';
import { generateGeminiImage } from '../gemini/index.ts';
import { resolveImageToBase64 } from '../library/imageHelpers.ts';

/**
 * The instructions for each category: what to show, and what to leave out of the source picture.
 */
const BRIEFS: Record<AssetCategory, string[]> = {
  Character: [
    'Generate only the primary character of the reference image.',
    'Keep identity, face, hair, wardrobe, silhouette and defining physical traits consistent with the distilled prompt.',
    'Remove all other people, props, scenery and environmental storytelling.',
    'Place the character in a clean white studio background with soft controlled studio lighting.',
    'Do not bring in room colors, furniture, background objects or scene context from the source image.',
  ],
  Background: [
    'Generate only the environment or background.',
    'Remove every visible character, person, creature and prominent product or hero object.',
    'Where a subject shapes the composition, rebuild the background cleanly without it.',
    'Preserve environment, architecture, decor, lighting, atmosphere and spatial composition as the distilled prompt describes them.',
  ],
  Product: [
    'Generate only the product meant as the hero subject.',
    'If there are several products or objects, isolate the most prominent one unless the guidance clearly points to another.',
    'Remove people, hands, room context, supporting props and unrelated objects.',
    'Place the product on a clean black studio background with premium studio lighting and controlled reflections.',
    'Keep materials, shape, finish, branding and design cues consistent with the distilled prompt.',
  ],
  Style: [
    'Create a reusable style reference image. It is used only to take the style from, not as a reference for characters, objects or background.',
    'Focus on lighting, palette, color grading, composition language, rendering method, texture, medium, mood and thematic treatment.',
    'Keep no specific person, object, product, room layout or scene identity.',
    'The result should feel artistic, clean and broadly reusable as a pure style anchor.',
  ],
  Sound: [
    'Generate a clean reusable asset image based on the distilled prompt.',
    'Remove anything irrelevant to the requested asset type.',
  ],
};

/**
 * A background is made in 16:9 and the other categories are square. The result is spread into the
 * request to Gemini, so its field names must match the parameters there.
 */
export const getAssetImageOutputConfig = (category: AssetCategory) => ({
  aspectRatio: category === 'Background' ? '16:9' : '1:1',
  resolution: '1K',
});

/**
 * The creator's guidance comes before the distilled prompt and is left out when there is none. An
 * empty distilled prompt, which is possible after a failed distillation, is replaced by a general
 * sentence, so that the line doesn't end without content.
 */
export const buildAssetIsolationPrompt = (
  category: AssetCategory,
  distilledPrompt: string,
  specifics?: string,
) =>
  [
    'You are generating a reusable visual asset from a source image and a distilled asset prompt.',
    specifics &&
      `Creator guidance for the isolation agent: ${specifics}\nUse it only as intent. Do not copy it literally unless it truly belongs in the final image brief.`,
    `Distilled reusable ${category.toLowerCase()} prompt: ${distilledPrompt || 'Preserve only the strongest reusable signals from the source image.'}`,
    'Remove, neutralize or reinterpret everything that is not explicitly required for the asset, so that future generations do not inherit unwanted artifacts.',
    ...BRIEFS[category],
  ]
    .filter(Boolean)
    .join('\n\n');

/**
 * What one order needs. The picture is given by its address, and its content is loaded only when
 * the order is carried out.
 */
interface Isolation {
  category: AssetCategory;
  sourceImageUrl: string;
  /**
   * May be empty. The prompt then relies on the source picture and the category's instructions.
   */
  distilledPrompt: string;
  specifics?: string;
  apiKey: string;
}

/** Generates a new PNG picture that shows only the asset. */
export async function generateIsolatedAssetImage({
  category,
  sourceImageUrl,
  distilledPrompt,
  specifics,
  apiKey,
}: Isolation): Promise<Buffer> {
  // This comes before the paid request: a source that can't be read ends the order here, and
  // Gemini is not asked.
  const source = await resolveImageToBase64(sourceImageUrl);
  if (!source) throw new Failure('Could not resolve source image for asset isolation');
  const picture = await generateGeminiImage({
    prompt: buildAssetIsolationPrompt(category, distilledPrompt, specifics),
    imageBase64Array: [source],
    ...getAssetImageOutputConfig(category),
    apiKey,
    modelId: 'gemini-flash',
  }).catch((error) => {
    // Spreading an error copies just its own enumerable fields. The message of an `Error` is
    // normally not among them, so it is added by hand, and the provider's id is set for the
    // wording of the message.
    const failure = { ...error, message: messageOf(error), providerId: 'google' };
    // The original fields are passed on, so callers can still read such details as a status code,
    // and the original error stays available as the cause.
    throw new Failure(tellGenerationError(failure), { ...error, cause: error });
  });
  // Converted whatever format the service sent, because callers store these bytes in files that
  // end in ".png".
  return (await openPicture(picture)).png().toBuffer();
}
