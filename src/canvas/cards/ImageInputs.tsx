import { Image } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { getConnectedInputs, isImageInput } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { useScene } from '../store.ts';
import { InputBody } from './InputBody.tsx';

/** What a picture will be made from. */
export function ImageInputs({ id }: { id: string }) {
  const inputIds = useScene(
    useShallow(({ nodes }) => {
      const index = indexNodes(nodes);
      const node = index.get(id);
      if (!node) return [];
      return getConnectedInputs(node, index)
        .filter(isImageInput)
        .map((input) => input.id);
    }),
  );
  const count = inputIds.length;
  const inputs = inputIds.map((inputId, i) => ({
    id: inputId,
    label: count > 1 ? `Image ${i + 1}` : 'Image',
  }));
  return (
    <InputBody id={id} inputs={inputs} mark={<Image size={40} strokeWidth={1} />}>
      <span>
        {count === 0 && 'Waiting for input...'}
        {count === 1 && '1 image input'}
        {count > 1 && `${count} image inputs`}
      </span>
    </InputBody>
  );
}
