/*
 * Reads the pictures, clips and sounds of a request and fits them to what the provider takes.
 * References share one limit, which images use up first, then videos, then audios. Everything is
 * read at once, and clips and pictures are converted only after all of it could be read, so one
 * unreadable input rejects the whole request.
 */
import type { VideoGenerationRequest } from '../../../shared/generation-requests.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { preparePictureForClip } from '../../utils/picture-for-clip.ts';
import { fitReferenceClip } from '../providers/fit-reference-clip.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { readInput, readInputOrAddress, readInputs } from './media-inputs.ts';
import type { SourceVideo } from './source-video.ts';

/** The most reference images, videos and audios in one request, all together. */
const MAX_ACTIVE_VIDEO_MEDIA_INPUTS = 50;

type VideoInputs = Pick<
  VideoAdapterRequest,
  | 'imageBase64'
  | 'lastFrameBase64'
  | 'motionReferenceUrl'
  | 'referenceImages'
  | 'referenceVideos'
  | 'referenceAudios'
>;

/** Reads the media of a request in the form that the provider gets. */
export async function readVideoInputs(
  sent: VideoGenerationRequest,
  { address, isKeptByProvider }: SourceVideo,
): Promise<VideoInputs> {
  const { imageBase64, lastFrameBase64, videoMode } = sent;
  const firstFrameName = videoMode === 'motion-control' ? 'The character image' : 'The start frame';
  let room = MAX_ACTIVE_VIDEO_MEDIA_INPUTS;
  // Takes as many as there is still room for and lowers the room before it starts reading. The
  // order of the calls therefore decides who gets a place: 30 images, 30 videos and 10 audios
  // become 30, 20 and 0.
  const readReferences = (kind: MediaKind, list: readonly string[] = []) => {
    const taken = list.slice(0, room);
    room -= taken.length;
    return readInputs(taken, kind, `Reference ${kind}`, readInputOrAddress);
  };
  // A source that the provider keeps is not read; its address is passed on as it is.
  const isSent = address && !isKeptByProvider;
  const [firstFrame, lastFrame, source, images, videos, audios] = await Promise.all([
    imageBase64 && readInput(imageBase64, 'image', firstFrameName),
    lastFrameBase64 && readInput(lastFrameBase64, 'image', 'The end frame'),
    isSent ? readInputOrAddress(address, 'video', 'The source video') : address,
    readReferences('image', sent.referenceImages),
    readReferences('video', sent.referenceVideos),
    readReferences('audio', sent.referenceAudios),
  ]);
  const clips = await Promise.all(videos.map((clip) => fitReferenceClip(sent.videoModel, clip)));
  // The edited video is also the first reference.
  const edited = videoMode === 'video-edit' && isSent && source ? [source] : [];
  // Counted anew, because the edited video joins the references without having taken room. Beside
  // 30 images and no audios, 1 + 20 videos are cut to 20. With 50 images no video is left in the
  // list, but the edited one still goes out as `motionReferenceUrl`.
  const mostVideos = MAX_ACTIVE_VIDEO_MEDIA_INPUTS - images.length - audios.length;
  return {
    imageBase64: firstFrame && (await preparePictureForClip(firstFrame)),
    lastFrameBase64: lastFrame && (await preparePictureForClip(lastFrame)),
    motionReferenceUrl: source,
    referenceImages: await Promise.all(images.map(preparePictureForClip)),
    referenceVideos: [...new Set([...edited, ...clips])].slice(0, mostVideos),
    referenceAudios: audios,
  };
}
