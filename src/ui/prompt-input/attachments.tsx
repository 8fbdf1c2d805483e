/*
 * Builds the display of attachments from parts that are combined by the caller. `AttachmentItem`
 * puts the data and the removal callback into a context, and the preview and the remove button
 * read them there, so both have to be rendered inside an item.
 */
import { AudioLines, FileText, Image, Video, X } from 'lucide-react';
import { type ComponentProps, createContext, useContext } from 'react';
import { IconButton } from '../icon-button.tsx';
import { type AttachmentData, getAttachmentKind, previewsOf } from './attachment.ts';
import styles from './attachments.module.css';

interface AttachmentsProps extends ComponentProps<'div'> {
  variant?: 'inline' | 'grid' | 'list';
}

export const Attachments = ({ variant = 'inline', className = '', ...rest }: AttachmentsProps) => (
  <div className={`${styles[variant]} ${className}`} {...rest} />
);

interface Attachment {
  data: AttachmentData;
  onRemove?(): void;
}

/**
 * Without a default attachment, a part outside of an item is noticed and throws, instead of
 * showing nothing.
 */
const Shown = createContext<Attachment | undefined>(undefined);

function useAttachment() {
  const attachment = useContext(Shown);
  if (!attachment) throw new Error('This is a part of an AttachmentItem');
  return attachment;
}

/** An attachment. The parts inside read its data from the context. */
export const AttachmentItem = ({
  data,
  onRemove,
  className = '',
  ...rest
}: Attachment & ComponentProps<'div'>) => (
  <Shown value={{ data, onRemove }}>
    <div className={`${styles.item} ${className}`} title={data.name} {...rest} />
  </Shown>
);

/**
 * Has a key for each result of `getAttachmentKind`, so the lookup needs no fallback.
 */
const icons = { image: Image, video: Video, audio: AudioLines, document: FileText };

/**
 * The icon stands in only when there is no address. Icon and element are chosen separately: data
 * with the media type "Video", the preview kind "image" and one address is drawn as an `img`,
 * without the video icon.
 */
export function AttachmentPreview({ className = '', ...rest }: ComponentProps<'div'>) {
  const { data } = useAttachment();
  const { urls, isVideo } = previewsOf(data);
  const Icon = icons[getAttachmentKind(data)];
  return (
    <div
      className={`${styles.preview} ${className}`}
      data-several={urls.length > 1 || undefined}
      {...rest}
    >
      {urls.length === 0 && <Icon size={16} aria-label={getAttachmentKind(data)} />}
      {urls.map((url) =>
        isVideo ? (
          <video key={url} src={url} muted playsInline preload="metadata" />
        ) : (
          <img key={url} src={url} alt="" draggable={false} />
        ),
      )}
    </div>
  );
}

interface AttachmentRemoveButtonProps extends ComponentProps<'button'> {
  label?: string;
}

export function AttachmentRemoveButton({
  label = 'Remove attachment',
  className = '',
  ...rest
}: AttachmentRemoveButtonProps) {
  // An item without `onRemove` can't be removed, so the button renders nothing there. Otherwise
  // the item's callback is set after `rest` and wins over an `onClick` passed to the button.
  const { onRemove } = useAttachment();
  if (!onRemove) return null;
  return (
    <IconButton
      {...rest}
      className={`${styles.remove} ${className}`}
      label={label}
      testId="attachment-remove"
      onClick={onRemove}
    >
      <X size={12} />
    </IconButton>
  );
}
