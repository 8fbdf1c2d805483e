import 'katex/dist/katex.min.css';
import type { Options } from 'react-markdown';
import rehypeKatex from 'rehype-katex';
import remarkMath from 'remark-math';

export const math: Pick<Options, 'remarkPlugins' | 'rehypePlugins'> = {
  // "$5 and $6" is no formula.
  remarkPlugins: [[remarkMath, { singleDollarTextMath: false }]],
  rehypePlugins: [[rehypeKatex, { maxExpand: 50, maxSize: 20 }]],
};
