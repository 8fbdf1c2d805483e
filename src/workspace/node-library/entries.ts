/*
 * Lists the recipes that the node library offers: the text of each card, its category and the
 * nodes it puts on the canvas. A recipe refers to its own nodes by position, so inserting or
 * moving a node in a recipe means changing the parent indexes too. Small builders make the common
 * Image and Video nodes, while other types are written out in place. The same data is read twice:
 * instantiateNodeLibraryRecipe turns it into workflow nodes, and layOutPreview turns it into boxes
 * and lines.
 */
import type { NodePatch, NodeType } from '../../../shared/workflow-node.ts';

/**
 * A template for one node, not a node itself: it has no id or place. The type, title and settings
 * go into the created node, the parent indexes are turned into ids, and the preview URLs stay
 * behind.
 */
export interface NodeLibraryRecipeNode {
  type: NodeType;
  title: string;
  /** Samples for this window. They are not added to the canvas. */
  previewUrl?: string;
  /**
   * The still picture that belongs to a clip. sampleClip sets it together with previewUrl, and
   * image samples leave it out because previewUrl is already a picture.
   */
  previewPosterUrl?: string;
  /**
   * The indexes of the recipe's nodes that feed this one, in the order of its inputs. All of them come
   * before it.
   */
  parentIndexes?: readonly number[];
  /**
   * Spread over the new node after its defaults and title, so a value here wins over both.
   * Connections can't be set this way, because parentIds is written afterwards. Naming a
   * videoModel also changes how the node is created: it then starts blank instead of with the
   * usual model.
   */
  settings?: NodePatch;
}

/**
 * One card of the library with its recipe. The id also appears in the error for a recipe whose
 * parents are out of order, so it should tell entries apart.
 */
export interface NodeLibraryEntry {
  id: string;
  title: string;
  description: string;
  /**
   * Chosen by purpose and not by node type: video-trim creates a Video node and is still a
   * utility.
   */
  category: 'image' | 'video' | 'utility';
  /**
   * The tuple type demands at least one node. The layouts take the largest depth with Math.max,
   * which would give -Infinity for an empty list.
   */
  nodes: readonly [NodeLibraryRecipeNode, ...NodeLibraryRecipeNode[]];
}

/**
 * Takes a name without its ending: 'runner' becomes './node-library/runner.webp'. The path is
 * relative, so a browser resolves it against the address of the page.
 */
const sample = (name: string) => `./node-library/${name}.webp`;
/**
 * Expects two files for one name: 'flask-advert' needs flask-advert.mp4 and
 * flask-advert-poster.webp. The result is spread into a recipe node after the video builder's
 * fields, which contain no preview of their own.
 */
const sampleClip = (name: string) => ({
  previewUrl: `./node-library/${name}.mp4`,
  previewPosterUrl: sample(`${name}-poster`),
});

/**
 * Without parent indexes the node is a source, since readers treat undefined as an empty list. The
 * sample comes before the parents, so a connected image without a sample has to pass undefined in
 * between. No settings are given, which leaves the model to the usual one.
 */
const image = (
  title: string,
  previewUrl?: string,
  parentIndexes?: number[],
): NodeLibraryRecipeNode => ({
  type: 'Image',
  title,
  previewUrl,
  parentIndexes,
});

/**
 * The mode is written out even when it is 'standard', so it replaces whatever mode the new node
 * would start with. It also comes before the parents: a connected clip has to name it, as 'Image
 * to Video' does with 'standard' and [0]. A sample clip is not a parameter and is spread in by the
 * recipe.
 */
const video = (
  title: string,
  videoMode: NodePatch['videoMode'] = 'standard',
  parentIndexes?: number[],
): NodeLibraryRecipeNode => ({ type: 'Video', title, parentIndexes, settings: { videoMode } });

/**
 * The motion control recipe sets this as both model and videoModel, and the two must stay equal.
 * placeRecipe replaces both together when it finds a model of the same kind to use instead, and
 * canRunRecipe recognises the recipe by its videoModel.
 */
const MOTION_CONTROL_MODEL = 'kie-kling-3.0-motion-control';

/** The entries of the node library, in the order in which they are listed. */
export const NODE_LIBRARY_ENTRIES: readonly NodeLibraryEntry[] = [
  {
    id: 'image-node',
    title: 'Image',
    description:
      'Add an Image workspace for generation, upload, or editing. Choose a model, output ratio, and resolution. Connect references whenever they are useful.',
    category: 'image',
    nodes: [image('Image')],
  },
  {
    id: 'video-node',
    title: 'Video',
    description:
      'Add a Video workspace for generation or imported footage. Connect a Video, then choose Extend, Edit, or Reference. Compatible models follow the selected mode.',
    category: 'video',
    nodes: [video('Video')],
  },
  {
    id: 'audio-node',
    title: 'Audio',
    description:
      'Add an Audio workspace for imported sound. Review waveform or transcription views. Connect the result wherever sound is needed.',
    category: 'utility',
    nodes: [{ type: 'Audio', title: 'Audio' }],
  },
  {
    id: 'link-node',
    title: 'Link',
    description:
      'Paste a social or web link, preview the post, then download it onto the canvas as an uploaded Video or Image.',
    category: 'utility',
    nodes: [{ type: 'Link', title: 'Link' }],
  },
  {
    id: 'image-edit',
    title: 'Image Edit',
    description:
      'Connect a source Image to a second Image node. Describe the change while keeping useful visual context. The edit stays non-destructive.',
    category: 'image',
    nodes: [
      image('Source Image', sample('flask-source')),
      image('Image Edit', sample('flask-edited'), [0]),
    ],
  },
  {
    id: 'multi-image-edit',
    title: 'Image Remix',
    description:
      'Combine multiple Image inputs inside one remix. Use subjects, products, or composition references together. The final Image receives every source.',
    category: 'image',
    nodes: [
      image('Image A', sample('flask-edited')),
      image('Image B', sample('runner')),
      image('Image Remix', sample('flask-runner-remix'), [0, 1]),
    ],
  },
  {
    id: 'image-to-video',
    title: 'Image to Video',
    description:
      'Connect one Image as the starting frame of a Video. Direct camera and subject movement with a motion prompt. The source remains reusable.',
    category: 'video',
    nodes: [image('Start Frame'), video('Image to Video', 'standard', [0])],
  },
  {
    id: 'first-last-frame-video',
    title: 'First / Last Frame',
    description:
      'Connect ordered start and end Images into one Video. The model interpolates the motion between both frames. Frame order is initialized for you.',
    category: 'video',
    nodes: [
      image('First Frame'),
      image('Last Frame'),
      video('Frame to Frame', 'frame-to-frame', [0, 1]),
    ],
  },
  {
    id: 'reference-images-to-video',
    title: 'References to Video',
    description:
      'Guide a Video with three reference Images without fixing its first frame. Preserve subjects, objects, and visual language. Use a reference-capable model.',
    category: 'video',
    nodes: [
      image('Reference A', sample('flask-water')),
      image('Reference B', sample('flask-above')),
      image('Reference C', sample('flask-detail')),
      { ...video('Reference Video', 'reference', [0, 1, 2]), ...sampleClip('flask-advert') },
    ],
  },
  {
    id: 'motion-control',
    title: 'Motion Control',
    description:
      'Transfer movement from a source Video onto a character Image. Keep the character appearance while following the reference performance. The result is a new Video.',
    category: 'video',
    nodes: [
      image('Character Image', sample('motion-control-character')),
      { ...video('Motion Video'), ...sampleClip('motion-control-input') },
      {
        type: 'Video',
        title: 'Motion Control',
        parentIndexes: [0, 1],
        settings: {
          model: MOTION_CONTROL_MODEL,
          videoModel: MOTION_CONTROL_MODEL,
          videoMode: 'reference',
        },
        ...sampleClip('motion-control-output'),
      },
    ],
  },
  {
    id: 'video-extend',
    title: 'Extend Video',
    description:
      'Continue a finished Video from its extracted last frame. Any image-to-video model can extend the scene. The new clip begins where the source ends.',
    category: 'video',
    nodes: [video('Source Video'), video('Extended Video', 'standard', [0])],
  },
  {
    id: 'video-edit',
    title: 'Video Edit',
    description:
      'Edit an existing Video while preserving its scene and timing. Connect the source clip and describe the visual change. Requires a video-edit model.',
    category: 'video',
    nodes: [video('Source Video'), video('Video Edit', 'video-edit', [0])],
  },
  {
    id: 'audio-trim',
    title: 'Audio Trim',
    description:
      'Create an Audio source with an attached trim node. Set clean in and out points after audio is available. The original recording remains unchanged.',
    category: 'utility',
    nodes: [
      { type: 'Audio', title: 'Source Audio' },
      { type: 'Audio Trim', title: 'Audio Trim', parentIndexes: [0] },
    ],
  },
  {
    id: 'video-trim',
    title: 'Video Trim',
    description:
      'Create a Video source with an attached trim node. Cut a precise section after a clip is available. The source take remains available for reuse.',
    category: 'utility',
    nodes: [video('Source Video'), { type: 'Video Trim', title: 'Video Trim', parentIndexes: [0] }],
  },
  {
    id: 'text-node',
    title: 'Text',
    description:
      'Add a lightweight Text node for basic notes or temporary prompt context. Use it only when a plain editable canvas note is genuinely necessary.',
    category: 'utility',
    nodes: [{ type: 'Text', title: 'Text' }],
  },
];
