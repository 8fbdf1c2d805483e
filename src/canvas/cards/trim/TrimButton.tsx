import { useIsAtWork } from '../../../document/store.ts';
import { Button } from '../../../ui/button.tsx';
import { ignoreDoubleClick } from '../../../ui/ignore-double-click.ts';
import styles from './trim.module.css';
import type { Trimming } from './use-trimming.ts';

interface TrimButtonProps {
  id: string;
  trimming: Trimming;
  /** Over a picture the button is visible only when the pointer is near. */
  isOverPicture?: boolean;
}

/** Opens the range editor, and in the open editor makes the cut. */
export function TrimButton({ id, trimming, isOverPicture }: TrimButtonProps) {
  const { sourceUrl, isEditing, begin, finish } = trimming;
  const isBusy = useIsAtWork(id);
  return (
    <Button
      testId="trim-edit"
      className={isOverPicture ? styles.overPicture : styles.inHeader}
      disabled={!sourceUrl || isBusy}
      onDoubleClick={(event) => event.stopPropagation()}
      onClick={ignoreDoubleClick(isEditing ? finish : begin)}
    >
      {isBusy ? 'Saving...' : isEditing ? 'Done' : 'Edit'}
    </Button>
  );
}
