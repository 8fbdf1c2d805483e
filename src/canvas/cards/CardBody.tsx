import type { ComponentProps } from 'react';
import styles from './card.module.css';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';

interface CardBodyProps extends ComponentProps<'div'> {
  id: string;
}

/** The area inside a card. Its height follows its width, also while the card is being resized. */
export function CardBody({ id, ...rest }: CardBodyProps) {
  const aspectRatio = useNodeWidth(id) / useNodeHeight(id);
  return <div data-card-body className={styles.body} style={{ aspectRatio }} {...rest} />;
}
