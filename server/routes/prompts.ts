/*
 * Puts three kinds of question to Gemini: what a picture shows, how a video prompt could be
 * better, and what to call a style. Each handler builds the parts of one question, passes them to
 * askGeminiForText and uses the first text of the answer. They differ when that text is missing: a
 * description is returned empty, while the other two fail.
 */
import { Router } from 'express';
import { Failure } from '../../shared/failure.ts';
import { askGeminiForText } from '../services/gemini/ask-gemini-for-text.ts';
import { resolveImageToBase64, resolveMediaToBase64 } from '../services/library/imageHelpers.ts';
import { splitDataUrl } from '../utils/data-url.ts';
import { loggingFailures } from './logged-failures.ts';

const DESCRIBE = 'Describe this image in detail for video generation.';
const OPTIMIZE = `You are an expert video prompt engineer. Rewrite the user's prompt so that it is descriptive, visual and suited to AI video generation models such as Veo, Kling, Seedance and Grok Imagine. Make it detailed, cinematic and focused on motion and atmosphere, in under 60 words. Output only the rewritten prompt.`;

const refuse = (message: string) => new Failure(message, { statusCode: 400 });

/**
 * Captures the folder, with or without a host in front: /library/images/a.png gives images,
 * /library/videos/b.mp4 gives videos, and a path elsewhere does not match.
 */
const IN_LIBRARY = /^(?:https?:\/\/[^/]+)?\/library\/(images|videos)\//;

/** A picture as a data URL: one that was sent along, or one from the library. */
function readPicture(imageUrl: string) {
  // Data URLs are handled first, since the library pattern does not match them. Anything that is
  // neither a data URL nor a library path ends as null, which the caller turns into a 400.
  if (imageUrl.startsWith('data:')) return resolveImageToBase64(imageUrl);
  const [, folder] = IN_LIBRARY.exec(imageUrl) ?? [];
  if (folder === 'videos') throw refuse('Video description not directly supported, use a frame.');
  return folder === 'images' ? resolveMediaToBase64(imageUrl, 'image') : null;
}

/** Routes that describe pictures and improve prompts with Gemini and the user's own key. */
export function promptRoutes() {
  const routes = Router();
  routes.post(
    '/gemini/describe-image',
    loggingFailures(
      'Describe image error:',
      async ({ body: { imageUrl, prompt } = {} }, response) => {
        // Logged before the check below, so a request without a picture also leaves a trace, as
        // "missing".
        console.log('[Gemini DescribeV2] Request received. imageUrl:', shorten(imageUrl, 100));
        if (!imageUrl) throw refuse('Image URL is required');
        const { type: mimeType, payload: data } =
          splitDataUrl((await readPicture(imageUrl)) ?? '') ?? {};
        // Gemini needs both the media type and the data of an inline picture, so nothing is asked
        // if either is absent.
        if (!mimeType || !data) {
          console.log('[Gemini DescribeV2] Failed to process image part');
          const error = 'Could not process image URL. Provide base64 data or a valid library path.';
          response.status(400).json({ error, debug: { imageUrl: shorten(imageUrl, 100) } });
          return;
        }
        const question = [{ text: prompt || DESCRIBE }, { inlineData: { mimeType, data } }];
        const [description = ''] = await askGeminiForText(question);
        if (!description) {
          console.log('[Gemini DescribeV2] Warning: No text content found in response.');
        }
        response.json({ description });
      },
      { ownStatus: true },
    ),
  );
  routes.post(
    '/gemini/optimize-prompt',
    loggingFailures(
      'Optimize prompt error:',
      async ({ body: { prompt } = {} }, response) => {
        console.log('[Gemini Optimize] Request received. Prompt:', shorten(prompt, 50));
        if (!prompt) throw refuse('Prompt is required');
        const text = `${OPTIMIZE}\n\nUser Prompt: ${prompt}`;
        const [answer = ''] = await askGeminiForText([{ text }]);
        if (!answer) {
          console.log('[Gemini Optimize] Warning: No text content found in response.');
          // Carries no 400, unlike the refusal above, because the request was fine and only the
          // answer was empty.
          throw new Failure('Failed to optimize prompt');
        }
        // Trims first, as a line break after the closing quote would hide it from the pattern. At
        // most one quote goes from each end: "Slow pan" in quotes becomes Slow pan, and quotes
        // inside the text stay.
        response.json({ optimizedPrompt: answer.trim().replace(/^["']|["']$/g, '') });
      },
      { ownStatus: true },
    ),
  );
  routes.post(
    '/generate-style-name',
    loggingFailures('Generate style name error:', async ({ body: { prompt } = {} }, response) => {
      const text = `Generate a short, creative 2-4 word style name for this image generation prompt: "${prompt}". Return ONLY the name, no quotes, no punctuation, no explanation.`;
      const [name] = await askGeminiForText([{ text }]);
      if (!name) throw new Failure('Gemini gave no name');
      response.json({ name: name.trim() });
    }),
  );
  return routes;
}

/**
 * Keeps log lines and error answers short, since a data URL can hold a whole picture. With a
 * length of 100, a text of 250 characters becomes its first 100 and three dots, and one of exactly
 * 100 stays whole.
 */
const shorten = (text: unknown, length: number) => {
  if (!text) return 'missing';
  const whole = String(text);
  return whole.length > length ? `${whole.slice(0, length)}...` : whole;
};
