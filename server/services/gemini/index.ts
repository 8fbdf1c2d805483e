export { fetchGoogleApi, googleApiAddress, withKey } from './google-api.ts';
export {
  generateGeminiImage,
  generateGeminiImageWithMetadata,
  getGeminiImageAspectRatios,
} from './images.ts';
export { generateGeminiOmniVideo, getGeminiOmniInteractionRecord } from './omni.ts';
export { GEMINI_OMNI_MODEL, getGeminiOmniPreviousInteractionId } from './omni-request.ts';
export { generateVeoVideo } from './veo.ts';
export { getGoogleVeoOperationRecord } from './veo-operation.ts';
