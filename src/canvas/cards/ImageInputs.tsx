import { Image } from 'lucide-react';
import { countWithNoun } from '../../../shared/count.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { useVideoSetup } from '../controls/use-video-setup.ts';
import { ChooseFile } from './ChooseFile.tsx';
import { InputBody } from './InputBody.tsx';
import styles from './image-inputs.module.css';
import { useReadinessText } from './readiness.ts';

/** An image node without a result: the inputs that it will be made from. */
export function ImageInputs({ id }: { id: string }) {
  const connected = useVideoSetup(id).inputs.filter(({ isAwaited }) => !isAwaited);
  const readiness = useReadinessText(id);
  // Only a card without a picture takes a file, since the file would replace the result.
  const isEmpty = useShownPicture(id) === undefined;
  const count = connected.length;
  const inputs = connected.map((input, i) => ({
    ...input,
    label: count > 1 ? `Image ${i + 1}` : 'Image',
  }));
  return (
    <InputBody
      id={id}
      inputs={inputs}
      hasInputs={count > 0}
      mark={<Image size={40} strokeWidth={1} />}
    >
      {count === 0 && isEmpty ? (
        <ChooseFile id={id} kind="image" className={styles.chooser}>
          {readiness}
        </ChooseFile>
      ) : (
        <span>{count === 0 ? readiness : countWithNoun(count, 'image input')}</span>
      )}
    </InputBody>
  );
}
