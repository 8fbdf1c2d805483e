/**
 * Works out from an attachment's loosely filled fields what kind it is and what to preview. The
 * kind also serves as the preview kind when none is given.
 */
export interface AttachmentData {
  id: string;
  name: string;
  /** A MIME type, or "Image", "Video" or "Audio". */
  mediaType?: string;
  previewUrl?: string;
  previewUrls?: readonly string[];
  previewKind?: 'image' | 'video' | 'audio';
  audioUrl?: string;
}

const MOST_PREVIEWS = 4;

/**
 * The order matters: `audioUrl` counts only after image and video are ruled out.
 */
export function getAttachmentKind({ mediaType = '', previewKind, audioUrl }: AttachmentData) {
  const isOf = (kind: string, word: string) => mediaType.startsWith(kind) || mediaType === word;
  if (isOf('image', 'Image')) return 'image';
  if (isOf('video', 'Video')) return 'video';
  if (isOf('audio', 'Audio') || previewKind === 'audio' || audioUrl) return 'audio';
  return 'document';
}

/**
 * `previewKind` overrides the media type here, so a video with an image preview gives `isVideo:
 * false`.
 */
export function previewsOf(data: AttachmentData) {
  const { previewUrls = [], previewUrl, previewKind = getAttachmentKind(data) } = data;
  const urls = previewUrls.length > 0 ? previewUrls : previewUrl ? [previewUrl] : [];
  return { urls: urls.slice(0, MOST_PREVIEWS), isVideo: previewKind === 'video' };
}
