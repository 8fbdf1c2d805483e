import { type ComponentProps, memo, useEffect, useState } from 'react';
import ReactMarkdown, { type Components, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { authBackendClient } from '../../session/index.ts';
import { showAlert } from '../../ui/alerts.tsx';
import { CrashGuard } from '../../ui/crash-guard.tsx';
import styles from './markdown.module.css';
import { hasDrawableFormula, isBeyondReading } from './markdown-blocks.ts';
import { wordByWord } from './word-by-word.ts';

type Plugins = Pick<Options, 'remarkPlugins' | 'rehypePlugins'>;

const openOutside = (url: string) =>
  authBackendClient
    .openExternal(url)
    .catch(() => showAlert('The page could not be opened in your browser.'));

/** What a model writes is anybody's text: it can't load, open or run anything by itself. */
const components: Components = {
  a: ({ href = '', children }) =>
    /^(?:https?|mailto):/i.test(href) ? (
      <a
        href={href}
        // The words of a link may name another place than it leads to.
        title={href}
        rel="noreferrer"
        onClick={(event) => {
          event.preventDefault();
          openOutside(href);
        }}
      >
        {children}
      </a>
    ) : (
      children
    ),
  // A picture's address could carry away what the assistant has read.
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

/** One block of an answer. It is drawn anew only when its own text changes. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const asWritten = <p className={styles.asWritten}>{props.text}</p>;
  if (isBeyondReading(props.text)) return asWritten;
  return (
    <CrashGuard instead={asWritten}>
      <Drawn {...props} />
    </CrashGuard>
  );
});

function Drawn({ text, animate }: MarkdownProps) {
  const math = useMath(hasDrawableFormula(text));
  const rehypePlugins = [...(math.rehypePlugins ?? []), ...(animate ? [wordByWord] : [])];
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

/** Larger than all the rest together, and few answers have a formula. */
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
