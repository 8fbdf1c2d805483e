import 'katex/dist/katex.min.css';
import type { Options } from 'react-markdown';
import rehypeKatex from 'rehype-katex';
import remarkMath from 'remark-math';

export const math: Pick<Options, 'remarkPlugins' | 'rehypePlugins'> = {
  // A single dollar sign stands for money, as in "$5 and $6".
  remarkPlugins: [[remarkMath, { singleDollarTextMath: false }]],
  rehypePlugins: [[rehypeKatex, { maxExpand: 50, maxSize: 20 }]],
};
