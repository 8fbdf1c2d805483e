import { ImageOff, VideoOff, VolumeX } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { isWebAddress, resolveMediaUrl } from '../../backend/media-url.ts';
import { freshMediaUrl } from '../../document/results/media-key.ts';
import { forgetDeletion } from './deleted-media.ts';
import { lookAgain } from './look-again.ts';
import { useResultLost } from './lost-cards.ts';
import styles from './picture.module.css';

const kinds = {
  picture: { Icon: ImageOff, testId: 'node-picture-lost', tag: 'img' },
  clip: { Icon: VideoOff, testId: 'node-clip-lost', tag: 'video' },
  sound: { Icon: VolumeX, testId: 'node-sound-lost', tag: 'audio' },
} as const;

interface LostMediaProps {
  /** The node whose result it is. */
  id: string;
  what: keyof typeof kinds;
  url: string;
  /** The reason, if it is known. */
  reason?: string;
  /** Called when the file is there after all, for example after a restart of the server. */
  onFound?(): void;
}

/** Whether a page in a browser reaches its server. The desktop application reads the library itself. */
const isServerThere = (address: string) =>
  fetch(address, { method: 'HEAD' }).then(
    ({ status }) => status < 500,
    () => false,
  );

/** Shown in place of a picture, clip or sound whose file can't be read. A browser doesn't tell why. */
export function LostMedia({ id, what, url, reason, onFound }: LostMediaProps) {
  const { Icon, testId, tag } = kinds[what];
  useResultLost(id);
  const [isAway, setAway] = useState(false);
  const found = useEffectEvent(() => {
    forgetDeletion(url);
    onFound?.();
  });
  useEffect(() => {
    const address = resolveMediaUrl(url);
    if (!address) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    const look = async () => {
      const media = document.createElement(tag);
      const isFound = await new Promise<boolean>((answer) => {
        media.addEventListener(tag === 'img' ? 'load' : 'loadedmetadata', () => answer(true));
        media.addEventListener('error', () => answer(false));
        // The browser still has a copy of a picture that was deleted.
        media.src = freshMediaUrl(address);
      });
      if (signal.aborted) return true;
      if (isFound) found();
      else if (!window.morlavex) setAway(!(await isServerThere(address)));
      return isFound;
    };
    void lookAgain(look, signal);
    window.addEventListener('focus', look, { signal });
    return () => leaving.abort();
  }, [tag, url]);
  return (
    <div className={styles.lost} data-testid={testId}>
      <Icon size={24} />
      {isWebAddress(url) ? (
        <>
          <span>This {what} is only a link, which is not loaded here.</span>
          <small className={styles.link} title={url}>
            {url}
          </small>
        </>
      ) : (
        <span>
          {isAway
            ? `This ${what} comes back as soon as Morlavex can be reached.`
            : (reason ?? `This ${what} is missing from the library, or damaged.`)}
        </span>
      )}
    </div>
  );
}
