import { type ComponentProps, memo, useEffect, useState } from 'react';
import ReactMarkdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CrashGuard } from '../../ui/crash-guard.tsx';
import { markFormulas } from './formulas.ts';
import styles from './markdown.module.css';
import { hasDrawableFormula, isTooComplexToDraw } from './markdown-blocks.ts';
import { OutsideLink } from './OutsideLink.tsx';
import { ownDirection } from './own-direction.ts';
import { wordByWord } from './word-by-word.ts';

type Plugins = Pick<Options, 'remarkPlugins' | 'rehypePlugins'>;

/**
 * The elements for an answer's markdown. The text may come from anybody, so it can't load, open or run
 * anything without a click.
 */
const components: Components = {
  a: ({ href = '', children }) =>
    /^(?:https?|mailto):/i.test(href) ? (
      <OutsideLink href={href}>{children}</OutsideLink>
    ) : (
      children
    ),
  // Images are not loaded: their address could send away what the assistant has read.
  img: ({ alt }) => alt,
  table: (props: ComponentProps<'table'> & { node?: unknown }) => {
    const { node: _, ...table } = props;
    return (
      <div className={styles.table}>
        <table {...table} />
      </div>
    );
  },
};

interface MarkdownProps {
  text: string;
  animate: boolean;
}

/** One block of an answer, which is drawn again only when its own text changes. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const asWritten = (
    <p className={styles.asWritten} dir="auto">
      {props.text}
    </p>
  );
  if (isTooComplexToDraw(props.text)) return asWritten;
  return (
    <CrashGuard instead={asWritten}>
      <Drawn {...props} />
    </CrashGuard>
  );
});

function Drawn({ text: written, animate }: MarkdownProps) {
  const text = markFormulas(written);
  const math = useMath(hasDrawableFormula(text));
  const rehypePlugins = [
    ownDirection,
    ...(math.rehypePlugins ?? []),
    ...(animate ? [wordByWord] : []),
  ];
  return (
    <ReactMarkdown
      components={components}
      remarkPlugins={[remarkGfm, ...(math.remarkPlugins ?? [])]}
      rehypePlugins={rehypePlugins}
    >
      {text}
    </ReactMarkdown>
  );
}

let loadedMath: Plugins | undefined;

/**
 * Loads the plugins for formulas on demand: they are larger than the rest of the assistant, and few
 * answers need them.
 */
function useMath(isNeeded: boolean): Plugins {
  const [plugins, setPlugins] = useState(loadedMath);
  useEffect(() => {
    if (!isNeeded || plugins) return;
    let isWanted = true;
    import('./math.ts').then(({ math }) => {
      loadedMath = math;
      if (isWanted) setPlugins(math);
    });
    return () => {
      isWanted = false;
    };
  }, [isNeeded, plugins]);
  return (isNeeded && plugins) || {};
}
