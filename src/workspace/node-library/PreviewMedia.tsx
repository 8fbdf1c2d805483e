/*
 * Draws the sample content and the icon for a node in the library, chosen by the node's type
 * alone. Clips and pictures use the addresses given by the recipe node, or else a bundled sample,
 * while notes and waveforms are built in place.
 */
import { AudioLines, Image, Link, type LucideIcon, Scissors, Type, Video } from 'lucide-react';
import type { NodeType } from '../../../shared/workflow-node.ts';
import { bundledMediaUrl } from '../../backend/media-url.ts';
import { wantsLessMotion } from '../../ui/less-motion.ts';
import type { NodeLibraryRecipeNode } from './entries.ts';
import styles from './preview.module.css';

const typeIcons: Partial<Record<NodeType, LucideIcon>> = {
  Video,
  Audio: AudioLines,
  Text: Type,
  Link,
  'Video Trim': Scissors,
  'Audio Trim': Scissors,
};

export function TypeIcon({ type, size }: { type: NodeType; size: number }) {
  // Types without an entry above, pictures among them, get the picture icon.
  const Icon = typeIcons[type] ?? Image;
  return <Icon size={size} aria-hidden />;
}

interface PreviewMediaProps {
  node: NodeLibraryRecipeNode;
  isCompact?: boolean;
}

/** A sample of what this kind of node can contain. */
export function PreviewMedia({ node, isCompact = false }: PreviewMediaProps) {
  // A trim node shows the same sample as the medium it cuts, and types not named here are shown as
  // pictures.
  switch (node.type) {
    case 'Video':
    case 'Video Trim':
      return <SampleClip node={node} />;
    case 'Audio':
    case 'Audio Trim':
      return <SampleWaveform isCompact={isCompact} />;
    case 'Text':
      return (
        <p className={styles.note} data-preview-filled="true">
          A lightweight note for temporary canvas context.
        </p>
      );
    default:
      return (
        <img
          className={styles.media}
          src={bundledMediaUrl(node.previewUrl ?? './onboarding/core-v1/image.webp')}
          alt=""
          draggable={false}
          data-preview-filled="true"
        />
      );
  }
}

const CLIP_SECONDS = 5;

function SampleClip({ node }: { node: NodeLibraryRecipeNode }) {
  // For those who want less motion, the clip neither starts nor preloads, so the poster stands in
  // for it.
  const isStill = wantsLessMotion();
  return (
    <video
      className={styles.media}
      src={bundledMediaUrl(node.previewUrl ?? './onboarding/core-v1/video.mp4')}
      poster={bundledMediaUrl(node.previewPosterUrl ?? './onboarding/core-v1/poster.webp')}
      preload={isStill ? 'none' : 'metadata'}
      autoPlay={!isStill}
      muted
      loop
      playsInline
      tabIndex={-1}
      data-preview-filled="true"
      data-preview-duration={CLIP_SECONDS}
      onTimeUpdate={({ currentTarget: clip }) => {
        // The loop attribute starts over only at the end of the file. This turns a longer clip
        // back after about five seconds, as the event comes at intervals and not at the exact
        // moment.
        if (clip.currentTime >= CLIP_SECONDS) clip.currentTime = 0;
      }}
    />
  );
}

function SampleWaveform({ isCompact }: { isCompact: boolean }) {
  // Both sets fill the 120 units of the view box. The last compact bar starts at 2 + 6 * 19 = 116
  // and ends at 118.6, the last full one starts at 118 and ends at 120.
  const [count, step, width, heard] = isCompact ? [20, 6, 2.6, 13] : [30, 4, 2, 20];
  return (
    <svg
      className={styles.waveform}
      viewBox="0 0 120 40"
      aria-hidden="true"
      data-preview-filled="true"
    >
      {Array.from({ length: count }, (_, bar) => {
        // Gives uneven heights that are the same at each render, from 8 to 34, so each bar fits
        // into the 40 units. The first three are 8, 25 and 15.
        const height = 8 + ((17 * bar) % 27);
        const x = 2 + step * bar;
        return (
          <rect
            key={x}
            x={x}
            y={(40 - height) / 2}
            width={width}
            height={height}
            rx={width / 2}
            data-heard={bar < heard}
          />
        );
      })}
    </svg>
  );
}
