/*
 * Draws one attachment as a small card with its name and, if wanted, a button to remove it. The
 * kind is worked out first and picks the icon; together with the preview address it decides
 * between a film, a still picture and the bare icon.
 */
import { AudioLines, FileText, Image, Video, X } from 'lucide-react';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import styles from './attachments.module.css';

const icons = { image: Image, video: Video, audio: AudioLines, document: FileText };

/**
 * The order matters: an image type wins over the other fields, and a file such as application/pdf
 * with an audioUrl still counts as audio. Without any hint it is a document.
 */
function kindOf({ mediaType = '', previewKind, audioUrl }: AgentRunAttachment) {
  const type = mediaType.toLowerCase();
  if (type.startsWith('image')) return 'image';
  if (type.startsWith('video') || previewKind === 'video') return 'video';
  if (type.startsWith('audio') || previewKind === 'audio' || audioUrl) return 'audio';
  return 'document';
}

interface AgentAttachmentCardProps {
  attachment: AgentRunAttachment;
  size?: 'input' | 'message';
  /**
   * Without this callback the card has no remove button.
   */
  onRemove?(): void;
}

export function AgentAttachmentCard({
  attachment,
  size = 'input',
  onRemove,
}: AgentAttachmentCardProps) {
  const { previewUrls, previewUrl, previewKind } = attachment;
  const name = attachment.name || 'Attachment';
  const kind = kindOf(attachment);
  // An empty list of previews falls back to the single address.
  const url = previewUrls?.length ? previewUrls[0] : previewUrl;
  const isShown = (kind === 'image' || kind === 'video') && url;
  // The kind of the preview may differ from that of the file. A video whose previewKind is image
  // gets a still picture with the icon over it, and an image whose previewKind is video is played
  // by a video element without an icon.
  const isFilm = previewKind === 'video' || (kind === 'video' && previewKind !== 'image');
  const still =
    isShown && !isFilm ? appendCanvasImagePreview(resolveMediaUrl(url), 256) : undefined;
  const Icon = icons[kind];
  return (
    <div className={styles.card} data-size={size} title={name} data-testid="agent-attachment-card">
      {isShown && isFilm && (
        <video src={resolveMediaUrl(url)} muted playsInline preload="metadata" />
      )}
      {still && <img src={still} alt="" draggable={false} />}
      {(!isShown || kind === 'video') && (
        <Icon
          size={20}
          aria-hidden
          className={styles.icon}
          data-over-picture={Boolean(isShown) || undefined}
        />
      )}
      <span className={styles.caption}>{name}</span>
      {onRemove && (
        <button
          type="button"
          className={styles.remove}
          aria-label="Remove attachment"
          aria-description={name}
          data-testid="agent-attachment-remove"
          onClick={ignoreDoubleClick(onRemove)}
        >
          <X size={12} aria-hidden />
        </button>
      )}
    </div>
  );
}
