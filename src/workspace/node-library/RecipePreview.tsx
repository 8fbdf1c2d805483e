/*
 * Draws a recipe as a still life inside its library card. Several nodes are laid out as small
 * boxes joined by lines, with the positions taken from layOutPreview, and a lone node is shown
 * large, with sample controls if its type has them. Both ways fill their frames through
 * PreviewMedia. The light over the preview bypasses React: the pointer handlers write CSS
 * variables straight to the element.
 */
import { Play, Sparkles } from 'lucide-react';
import type { PointerEvent } from 'react';
import type { NodeType } from '../../../shared/workflow-node.ts';
import type { NodeLibraryEntry } from './entries.ts';
import { PreviewMedia, TypeIcon } from './PreviewMedia.tsx';
import styles from './preview.module.css';
import { layOutPreview, PREVIEW_HEIGHT, PREVIEW_WIDTH } from './preview-layout.ts';

/** A small picture of the nodes in a recipe. A light follows the pointer over it. */
export function RecipePreview({ entry }: { entry: NodeLibraryEntry }) {
  // Leaving sets only the opacity of the light to 0. Its last position stays, so it does not jump
  // while it goes out.
  return (
    <span
      className={styles.preview}
      aria-hidden
      data-testid={`node-library-preview-${entry.id}`}
      onPointerMove={followWithLight}
      onPointerLeave={({ currentTarget }) =>
        currentTarget.style.setProperty('--node-library-torch-opacity', '0')
      }
    >
      {entry.nodes.length > 1 ? <SystemPreview entry={entry} /> : <SinglePreview entry={entry} />}
    </span>
  );
}

/**
 * Setting the variables on the element avoids a render for each movement of the pointer.
 */
function followWithLight({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>) {
  // The pointer is given relative to the window and the light relative to the preview. With the
  // preview's left edge at 200, a pointer at 260 puts the light at 60px.
  const { left, top } = currentTarget.getBoundingClientRect();
  currentTarget.style.setProperty('--node-library-torch-x', `${clientX - left}px`);
  currentTarget.style.setProperty('--node-library-torch-y', `${clientY - top}px`);
  currentTarget.style.setProperty('--node-library-torch-opacity', '1');
}

function SystemPreview({ entry }: { entry: NodeLibraryEntry }) {
  // Lines, boxes and dots share one coordinate system of PREVIEW_WIDTH by PREVIEW_HEIGHT, so the
  // wrapper has exactly that size and both drawings use it as their view box. The lines come
  // before the boxes in the markup and the dots after them, an order that matters where they
  // overlap.
  const { boxes, edges } = layOutPreview(entry);
  return (
    <span className={styles.system} style={{ width: PREVIEW_WIDTH, height: PREVIEW_HEIGHT }}>
      <svg className={styles.edges} viewBox={`0 0 ${PREVIEW_WIDTH} ${PREVIEW_HEIGHT}`} aria-hidden>
        {edges.map(({ id, path }) => (
          <path key={id} d={path} data-preview-edge={id} />
        ))}
      </svg>
      {entry.nodes.map((node, index) => {
        // Boxes are matched to nodes by index, so the layout must keep the order of entry.nodes. A
        // node without a box gets no position or size, rather than failing here.
        const { x: left, y: top, width, height } = boxes[index] ?? {};
        // The index makes this unique even if a recipe holds two nodes of the same type, so it can
        // also serve as the key.
        const testId = `node-library-preview-node-${entry.id}-${index}`;
        return (
          <span
            key={testId}
            className={styles.box}
            style={{ left, top, width, height }}
            data-testid={testId}
            data-preview-node-index={index}
            data-preview-node-type={node.type}
          >
            <span className={styles.frame}>
              <PreviewMedia node={node} isCompact />
              <span className={styles.caption}>
                <TypeIcon type={node.type} size={9} />
                <span>{node.title || node.type}</span>
              </span>
            </span>
          </span>
        );
      })}
      <svg className={styles.dots} viewBox={`0 0 ${PREVIEW_WIDTH} ${PREVIEW_HEIGHT}`} aria-hidden>
        {edges.flatMap(({ id, start, end }) => [
          <circle key={`${id}-start`} cx={start.x} cy={start.y} r={3} />,
          <circle key={`${id}-end`} cx={end.x} cy={end.y} r={3} />,
        ])}
      </svg>
    </span>
  );
}

/** Sample texts for the panel under a node that can be generated. */
const sampleControls: Partial<
  Record<NodeType, { prompt: string; model: string; chips: string[] }>
> = {
  Image: {
    prompt: 'A chrome hummingbird hovering above a red desert flower.',
    model: 'Nano Banana 2',
    chips: ['16:9', '2K'],
  },
  Video: {
    prompt: 'A slow orbit around the hummingbird at blue hour.',
    model: 'Veo 3.1',
    chips: ['5s', '1080p'],
  },
};

function SinglePreview({ entry }: { entry: NodeLibraryEntry }) {
  const [node] = entry.nodes;
  // Undefined for types without sample texts. The node then gets the plain card, with neither a
  // caption nor the panel below it.
  const controls = sampleControls[node.type];
  return (
    <span
      className={styles.single}
      data-preview-kind="single"
      data-preview-controls={controls !== undefined}
    >
      <span
        className={controls ? styles.card : styles.plainCard}
        data-testid={`node-library-preview-node-${entry.id}-0`}
        data-preview-node-index={0}
        data-preview-node-type={node.type}
      >
        <PreviewMedia node={node} />
        {controls && (
          <span className={styles.caption}>
            <TypeIcon type={node.type} size={11} />
            <span>{entry.title}</span>
          </span>
        )}
      </span>
      {controls && (
        <span className={styles.controls} data-testid={`node-library-preview-controls-${entry.id}`}>
          <span className={styles.prompt}>{controls.prompt}</span>
          <span className={styles.footer}>
            <span className={styles.model}>{controls.model}</span>
            {controls.chips.map((chip) => (
              <span key={chip}>{chip}</span>
            ))}
            <Sparkles size={10} />
            <span className={styles.play}>
              <Play size={8} fill="currentColor" />
            </span>
          </span>
        </span>
      )}
    </span>
  );
}
