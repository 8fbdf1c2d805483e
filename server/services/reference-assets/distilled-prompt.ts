/*
 * Makes the short prompt that describes a reusable asset. Known prompts are cleaned up and sent to
 * Gemini as one numbered list; if there are none, the source picture is sent instead. The result
 * is a text in either case, even after a failure, so the caller can go on without handling errors
 * from here. That text may be empty.
 */
import { messageOf } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type { AssetCategory } from '../../../shared/library-documents.ts';
import { splitDataUrl } from '../../utils/data-url.ts';
import { askGeminiForText } from '../gemini/ask-gemini-for-text.ts';
import { resolveImageToBase64 } from '../library/imageHelpers.ts';

/**
 * Both questions contain the line of their category, so a change here affects prompts made from
 * text and from a picture.
 */
const KEEP: Record<AssetCategory, string> = {
  Character:
    'Keep only identity, facial features, body details, wardrobe, age, ethnicity, styling, and other character-defining traits.',
  Background:
    'Keep only environment, location, set dressing, atmosphere, time of day, lighting conditions, and background composition details.',
  Product:
    'Keep only the product or prop identity, materials, shape, branding, finish, and presentation details.',
  Style:
    'Keep only artistic direction such as medium, rendering style, lighting style, lens feel, color palette, texture, and composition language. Remove subject, background, and object specifics.',
  Sound: 'Keep only sound design descriptors, mood, instruments, rhythm, and audio texture.',
};

/**
 * Asks Gemini for a prompt that describes only the asset and not the scene it was made in. What has no
 * candidates, such as an uploaded photo, is described from its picture. If that fails, the first candidate
 * is used.
 */
export async function distillAssetPrompt(
  category: AssetCategory,
  promptCandidates: unknown[],
  sourceImageUrl: string,
  specifics?: string,
): Promise<string> {
  // Empty and repeated prompts are dropped and the order is kept: "a cat", "", "a cat", "red hat"
  // leaves "a cat" and "red hat". The order matters, since the first one is also the fallback.
  const candidates = [...new Set(promptCandidates.map(textOf).filter(Boolean))];
  const [first = ''] = candidates;
  try {
    const question = first
      ? [{ text: buildDistillation(category, candidates, specifics) }]
      : await askAboutPicture(category, sourceImageUrl, specifics);
    // Without prompts and without a readable picture the question is empty. Gemini is not asked
    // then, and the result is an empty text.
    const answer = question.length > 0 ? await askGeminiForText(question) : [];
    // A blank answer counts as none, and the first candidate takes its place.
    return answer.join('').trim() || first;
  } catch (error) {
    const reason = messageOf(error);
    console.warn('[Assets] Prompt distillation failed, using first prompt candidate:', reason);
    // The error ends here on purpose of the fallback: a failed distillation costs some quality of
    // the prompt, but doesn't stop the making of the asset.
    return first;
  }
}

/** The question what the picture shows. Empty if there is no such picture. */
async function askAboutPicture(category: AssetCategory, imageUrl: string, specifics?: string) {
  // An address that can't be resolved becomes an empty text, which is not a data URL and so ends
  // in the empty question.
  const picture = splitDataUrl((await resolveImageToBase64(imageUrl)) ?? '');
  if (!picture) return [];
  const text = [
    `Describe this picture as a reusable ${category} asset prompt.`,
    KEEP[category],
    specifics && `Additional guidance: ${specifics}`,
    'Return only the prompt text, with no markdown, no bullets and no explanation.',
  ];
  const inlineData = { mimeType: picture.type, data: picture.payload };
  return [{ text: text.filter(Boolean).join('\n\n') }, { inlineData }];
}

/**
 * Guidance that is missing is filtered out, so it leaves no gap between the paragraphs. The
 * candidates are joined by single line breaks and stay one paragraph.
 */
const buildDistillation = (category: AssetCategory, candidates: string[], specifics?: string) =>
  [
    `You are extracting a reusable ${category} asset prompt from noisy generation prompts.`,
    `Consolidate the prompt candidates below into one clean prompt for the asset category "${category}".`,
    KEEP[category],
    specifics && `Additional guidance for the extraction agent: ${specifics}`,
    'Treat any additional guidance as semantic intent only. Do not copy it literally unless it genuinely belongs in the distilled asset prompt.',
    'Remove irrelevant words, duplicate fragments, camera instructions unrelated to the category, and details that would create artifacts when the asset is reused.',
    'Return only the distilled prompt text, with no markdown, no bullets and no explanation.',
    ['Prompt candidates:', ...candidates.map((text, index) => `${index + 1}. ${text}`)].join('\n'),
  ]
    .filter(Boolean)
    .join('\n\n');
