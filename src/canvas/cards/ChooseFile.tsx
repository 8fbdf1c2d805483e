/*
 * Lets an empty card take a file through a hidden file input that the visible button clicks. The
 * chosen file goes to `fillNode`, and a reason that comes back replaces the card's text as an
 * alert. While an upload share exists, both the button and the input are disabled and the button
 * shows the progress.
 */
import { type ReactNode, useRef, useState } from 'react';
import type { MediaKind } from '../../../shared/media-types.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { fillNode } from '../actions/fill-node.ts';
import { useUploadShare } from '../activity/pending-media.ts';

interface ChooseFileProps {
  id: string;
  kind: MediaKind;
  className?: string;
  /** What the card waits for. If the chosen file can't be used, the reason takes its place. */
  children: ReactNode;
}

/** The button that fills an empty card with a file of this computer. */
export function ChooseFile({ id, kind, className, children }: ChooseFileProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [trouble, setTrouble] = useState<string>();
  const share = useUploadShare(id);
  const fill = async (file: File) => {
    setTrouble(undefined);
    const reason = await fillNode(id, file);
    // React clears the ref when the card is unmounted, which can happen during the wait.
    const isInSight = chooser.current !== null;
    // With the card gone there is no place for the reason, so it is passed to `showOutcome` as a
    // rejection, with the file's name.
    if (reason && !isInSight) throw new Error(`Failed to upload ${file.name}. ${reason}`);
    setTrouble(reason);
  };
  return (
    <>
      <span role={trouble && 'alert'}>{trouble ?? children}</span>
      <Button
        testId={`${kind}-choose-file`}
        className={className}
        disabled={share !== undefined}
        onClick={() => chooser.current?.click()}
      >
        {share === undefined ? 'Choose a file' : `Bringing it in, ${Math.round(share * 100)}%`}
      </Button>
      <input
        ref={chooser}
        type="file"
        accept={`${kind}/*`}
        hidden
        disabled={share !== undefined}
        data-testid={`${kind}-file`}
        onChange={({ currentTarget }) => {
          const [file] = currentTarget.files ?? [];
          // Without this, choosing the same file again would fire no change event. The file is
          // taken out first, since clearing the value empties the list.
          currentTarget.value = '';
          if (file) showOutcome(fill(file));
        }}
      />
    </>
  );
}
