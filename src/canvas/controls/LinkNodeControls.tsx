import { Download, Link } from 'lucide-react';
import type { ClipboardEvent } from 'react';
import { extractPastedLinkUrl } from '../../../shared/link-urls.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import { buildLinkUrlPatch, handleLinkGenerate } from '../../links/index.ts';
import { Button } from '../../ui/button.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { focusCard } from '../focus/card-focus.ts';
import styles from './link-controls.module.css';

/** The address of a link, with the button to import its media. */
export function LinkNodeControls({ id }: { id: string }) {
  const text = useNodeField(id, 'prompt') ?? '';
  const linkUrl = useNodeField(id, 'linkUrl') || extractPastedLinkUrl(text);
  const logo = resolveMediaUrl(useNodeField(id, 'linkPreview')?.faviconUrl);
  const trouble = useNodeField(id, 'errorMessage');
  const isLoading = useNodeField(id, 'status') === 'loading';

  const download = () => {
    commitLink(id);
    // The address in the field counts, whatever else a foreign card holds.
    if (!isLoading) handleLinkGenerate(id, { url: extractPastedLinkUrl(text) ?? undefined });
  };
  return (
    <>
      {trouble && (
        <p className={styles.trouble} role="alert" data-testid="link-trouble">
          {trouble}
        </p>
      )}
      <div className={styles.row} data-testid="link-url-editor">
        <Tooltip label={linkUrl ? 'source' : 'link'}>
          <span className={styles.mark}>
            {logo ? <img src={logo} alt="" draggable={false} /> : <Link size={16} />}
          </span>
        </Tooltip>
        <input
          className={styles.field}
          type="url"
          value={text}
          placeholder="paste link here"
          aria-label="Link"
          data-testid="link-url-input"
          readOnly={isLoading}
          onChange={({ currentTarget }) => writeLink(id, currentTarget.value)}
          onPaste={(event) => pasteLink(id, event)}
          onBlur={({ currentTarget }) => {
            commitLink(id);
            // A long link shows its beginning again.
            currentTarget.scrollLeft = 0;
          }}
          onKeyDown={(event) => {
            if (event.key === 'Enter') download();
            if (event.key === 'Escape') focusCard(id);
          }}
        />
        <Tooltip label="download">
          <Button
            testId="node-generate-button"
            look="primary"
            aria-label="Download link"
            icon={<Download size={14} />}
            disabled={isLoading || !linkUrl}
            onClick={download}
          >
            Download
          </Button>
        </Tooltip>
      </div>
    </>
  );
}

/** Stores the typed text. When it holds another link than before, the link's preview is loaded. */
function writeLink(id: string, prompt: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const link = extractPastedLinkUrl(prompt) ?? '';
  const isSame = link === (node.linkUrl ?? '');
  const patch = isSame ? { prompt } : { ...buildLinkUrlPatch(node, link), prompt };
  canvas.edit({ kind: 'patch', id, patch }, `link:${id}`);
}

/**
 * When the person leaves the field, the text is replaced by the link that was found in it. A text that
 * the person hasn't written is left alone, since writing a link opens it.
 */
function commitLink(id: string) {
  const { prompt, linkUrl } = canvas.getNode(id) ?? {};
  const link = extractPastedLinkUrl(prompt);
  if (link && link === linkUrl) writeLink(id, link);
}

/** A pasted link replaces the old text. Several lines are joined by spaces, and then are no link. */
function pasteLink(id: string, event: ClipboardEvent) {
  const text = event.clipboardData.getData('text/plain').trim();
  const link = extractPastedLinkUrl(text);
  if (!link && !text.includes('\n')) return;
  event.preventDefault();
  writeLink(id, link ?? text.replace(/\s+/g, ' '));
}
