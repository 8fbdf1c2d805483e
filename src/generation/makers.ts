/*
 * Picks the function that runs a node's generation. A node that shows a video frame gets the frame
 * maker whatever its type, because that check comes before the table.
 */
import type { NodeType, WorkflowNode } from '../../shared/workflow-node.ts';
import { showsVideoFrame } from '../document/results/video-moment.ts';
import { takeVideoFrame } from './freeze-frame.ts';
import { generateImages } from './generate-images.ts';
import { generateVideo } from './generate-video.ts';
import type { Maker } from './node-run.ts';
import { trimMedia } from './trim-media.ts';

/** The function that generates each type of node. */
const makers: Partial<Record<NodeType, Maker>> = {
  Image: generateImages,
  Style: generateImages,
  Video: generateVideo,
  'Video Trim': trimMedia,
  'Audio Trim': trimMedia,
};

/**
 * Undefined for node types that the table doesn't list.
 */
export const findMaker = (node: WorkflowNode) =>
  showsVideoFrame(node) ? takeVideoFrame : makers[node.type];
