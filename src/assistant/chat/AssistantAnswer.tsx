import { memo, useState } from 'react';
import remend from 'remend';
import { splitModelTagSegments } from '../../../shared/model-tags.ts';
import { Markdown } from './Markdown.tsx';
import { ModelTagText } from './ModelTagText.tsx';
import styles from './markdown.module.css';
import { createPageCutter } from './markdown-blocks.ts';

const namesModel = (text: string) =>
  splitModelTagSegments(text).some(({ type }) => type === 'model-tag');

/** An answer of the assistant. While it is being written, new words appear one after the other. */
export function AssistantAnswer({
  children: text,
  animate = false,
}: {
  children: string;
  animate?: boolean;
}) {
  const [cut] = useState(createPageCutter);
  if (namesModel(text)) return <ModelTagText text={text} />;
  const pages = cut(text);
  return (
    <div className={styles.answer}>
      {pages.map((blocks, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
        <Page key={index} blocks={blocks} animate={animate && index === pages.length - 1} />
      ))}
    </div>
  );
}

const Page = memo(function Page({
  blocks,
  animate,
}: {
  blocks: readonly string[];
  animate: boolean;
}) {
  return (
    <div className={styles.page}>
      {blocks.map((block, index) => {
        const isGrowing = animate && index === blocks.length - 1;
        return (
          <Markdown
            // biome-ignore lint/suspicious/noArrayIndexKey: an answer only grows at its end.
            key={index}
            // Markdown that has no end yet, such as bold text, is shown as if it had ended.
            text={isGrowing ? remend(block) : block}
            // The last words of the previous block may still be appearing.
            animate={animate && index >= blocks.length - 2}
          />
        );
      })}
    </div>
  );
});
