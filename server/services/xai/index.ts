export { xaiAddress } from './api.ts';
export { generateXAIImage } from './images.ts';
export type { XaiVideoMode } from './video-request.ts';
export { generateXAIVideo, getXAIVideoTaskRecord } from './videos.ts';
