/*
 * Renders a line of text from segments, and turns those that refer to a node or a connection into
 * buttons if the matching callback is given. Without segments, or with an empty list, the whole
 * `text` becomes a single plain segment.
 */
import type { DetailSegment } from '../../../shared/agent/tool-details.ts';
import styles from './tool-detail.module.css';

/**
 * Leaving out a callback turns its links into something plainer instead of leaving dead buttons.
 */
export interface FocusActions {
  onFocusNode?(nodeId: string): void;
  onFocusConnection?(connection: { parentId: string; childId: string }): void;
}

/** A line of text in which each node's name is a link to its card. */
export const ToolDetailText = ({
  text,
  segments,
  ...actions
}: { text: string; segments?: readonly DetailSegment[] } & FocusActions) => (
  <p className={styles.line}>
    {(segments?.length ? segments : [{ text }]).map((segment, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one sentence.
      <Segment key={index} segment={segment} {...actions} />
    ))}
  </p>
);

function Segment({
  segment,
  onFocusNode,
  onFocusConnection,
}: { segment: DetailSegment } & FocusActions) {
  const { text } = segment;
  // The kinds of segment have different fields. The cast lets all of them be read at once, with
  // `undefined` for those that a segment lacks.
  const { nodeId, connection, sourceLabel, targetLabel } = segment as Partial<
    Extract<DetailSegment, { connection: unknown }> & Extract<DetailSegment, { nodeId: unknown }>
  >;
  // Comes before the check for a node, so a connection wins if both are there. Without its
  // callback the segment falls through and ends as a node link or plain words.
  if (connection && onFocusConnection) {
    return (
      <button
        type="button"
        className={styles.link}
        title={text}
        data-testid="agent-connection-link"
        onClick={() => onFocusConnection(connection)}
      >
        {sourceLabel && targetLabel ? (
          <>
            <span>{sourceLabel}</span> to <span>{targetLabel}</span>
          </>
        ) : (
          <span>{text}</span>
        )}
      </button>
    );
  }
  if (!nodeId || !onFocusNode) return <span className={styles.words}>{text}</span>;
  return (
    <button
      type="button"
      className={styles.link}
      data-testid="agent-node-link"
      onClick={() => onFocusNode(nodeId)}
    >
      <span>{text}</span>
    </button>
  );
}
