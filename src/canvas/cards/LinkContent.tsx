/*
 * Shows a link node as one of four exclusive states: loading its preview, failed, showing the
 * link, or waiting for one. The background picture and the loader of a running import are decided
 * separately and can appear along with them. Loading a preview and importing the link are two
 * processes with their own status fields, and the buttons hand over to the link actions with the
 * node's id. The one piece of local state remembers a picture address that failed to load.
 */
import { Link } from 'lucide-react';
import { useState } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { useNodeField } from '../../document/store.ts';
import { askForPreview, handleLinkCancel, handleLinkGenerate } from '../../links/index.ts';
import { Button } from '../../ui/button.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { CardBody } from './CardBody.tsx';
import { GenerationFailure } from './GenerationFailure.tsx';
import { GenerationLoader } from './GenerationLoader.tsx';
import styles from './link-content.module.css';
import { useRunningLabel } from './running-label.ts';
import { useIsSelected } from './selected-cards.ts';

/** The preview of a link, and the progress of its import. */
export function LinkContent({ id }: { id: string }) {
  const preview = useNodeField(id, 'linkPreview');
  const linkUrl = useNodeField(id, 'linkUrl');
  const name = useNodeField(id, 'title');
  const status = useNodeField(id, 'status');
  const isCancelable = useNodeField(id, 'generationCancelable');
  // A node that has no preview status yet counts as idle, which is the state that offers the "Load
  // preview" button.
  const previewStatus = useNodeField(id, 'linkPreviewStatus') ?? 'idle';
  // A loading status without an address is ignored, so such a node shows the hint and not a
  // spinner.
  const isLoading = previewStatus === 'loading' && Boolean(linkUrl);
  const isSelected = useIsSelected(id);
  const label = useRunningLabel(id);
  // Holds the address that failed and not just a flag, so a later preview with another picture is
  // tried without any reset.
  const [lostUrl, setLostUrl] = useState<string>();
  // The comparison also covers a node without a preview: both sides are then undefined and the
  // picture is an empty string. A falsy picture makes the site's logo appear in the link state.
  const picture = preview?.imageUrl === lostUrl ? '' : resolveMediaUrl(preview?.imageUrl);
  // Empty strings are skipped as well as missing values, so a preview with a blank title falls
  // back to the node's name and then to "Link".
  const title = preview?.title || name || 'Link';
  // Without a description the site's name fills the second line, unless it is already the title:
  // title "News" with site name "News" gives false, and the line is left out.
  const about = preview?.description || (preview?.siteName !== title && preview?.siteName);
  // A selected card shows the error in its panel.
  const hasFailed = status === 'error' && !isSelected;
  // The order sets the priority. A node with an error whose preview is being loaded shows the
  // spinner, and a failure hides the link's words. The hint is reached only without an address.
  const shown = isLoading ? 'loading' : hasFailed ? 'failure' : linkUrl ? 'link' : 'hint';
  return (
    <CardBody id={id}>
      <div
        className={styles.link}
        data-testid="link-node-content"
        data-picture={Boolean(picture) || undefined}
        data-selected={isSelected || undefined}
        data-loading={isLoading || undefined}
      >
        {picture && (
          <img
            className={styles.picture}
            src={picture}
            alt=""
            draggable={false}
            onError={() => setLostUrl(preview?.imageUrl ?? undefined)}
          />
        )}
        {shown === 'loading' && (
          <div className={styles.hint} role="status">
            <Spinner size={20} />
            <span>Loading link preview</span>
          </div>
        )}
        {shown === 'hint' && (
          <div className={styles.hint}>
            <Link size={40} strokeWidth={1} />
            <span>Waiting for Link</span>
          </div>
        )}
        {shown === 'link' && (
          <div className={styles.words}>
            {!picture && <SiteLogo address={preview?.faviconUrl} />}
            <strong>{title}</strong>
            {about && <span>{about}</span>}
            {previewStatus === 'idle' && status !== 'loading' && (
              <>
                <small className={styles.address}>{linkUrl}</small>
                <Button testId="link-load-preview" onClick={() => askForPreview(id)}>
                  Load preview
                </Button>
              </>
            )}
          </div>
        )}
        {shown === 'failure' && (
          <GenerationFailure
            id={id}
            isOverPicture={Boolean(picture)}
            onRetry={() => handleLinkGenerate(id)}
          />
        )}
        {status === 'loading' && (
          <GenerationLoader
            label={label}
            prompt={name || preview?.title || linkUrl}
            onCancel={isCancelable ? () => handleLinkCancel(id) : undefined}
          />
        )}
      </div>
    </CardBody>
  );
}

/**
 * Stands in when there is no preview picture. An address that is missing or can't be resolved
 * gives the plain link icon.
 */
function SiteLogo({ address }: { address: string | undefined }) {
  const logo = resolveMediaUrl(address);
  return logo ? (
    <img className={styles.logo} src={logo} alt="" draggable={false} />
  ) : (
    <Link className={styles.sign} size={36} strokeWidth={1} />
  );
}
