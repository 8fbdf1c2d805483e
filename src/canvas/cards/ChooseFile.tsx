import { useRef } from 'react';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { fillNode } from '../actions/fill-node.ts';
import { useUploadShare } from '../uploads/pending-media.ts';

interface ChooseFileProps {
  id: string;
  kind: 'image' | 'audio';
  className?: string;
  /** Called with the reason why the file can't be used, and with undefined once that is over. */
  onTrouble(trouble: string | undefined): void;
}

/** The button that fills an empty card with a file of this computer. */
export function ChooseFile({ id, kind, className, onTrouble }: ChooseFileProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const share = useUploadShare(id);
  const fill = async (file: File) => {
    onTrouble(undefined);
    const trouble = await fillNode(id, file);
    const isInSight = chooser.current !== null;
    if (trouble && !isInSight) throw new Error(`Failed to upload ${file.name}. ${trouble}`);
    onTrouble(trouble);
  };
  return (
    <>
      <Button
        testId={`${kind}-choose-file`}
        className={className}
        disabled={share !== undefined}
        onPointerDown={(event) => event.stopPropagation()}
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
          currentTarget.value = '';
          if (file) showOutcome(fill(file));
        }}
      />
    </>
  );
}
