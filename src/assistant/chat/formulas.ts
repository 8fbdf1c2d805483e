const CODE_BLOCK = /^\s*(?:`{3}|~{3})/;
/** Code in a line, or a text between two dollar signs that touch it and no word around it. */
const CODE_OR_FORMULA = /(`+)[\s\S]*?\1|(?<![\\$\w])\$(?![\s$])([^$\n]*?[^$\s\\])\$(?![$\w])/g;
const SIGNS = /[\\^_=+*/<>]/;

/**
 * Gives formulas between single dollar signs the double ones that the plugin reads. Amounts of money, as
 * in "$5 and $6", stay as they are.
 */
export const markFormulas = (block: string) =>
  CODE_BLOCK.test(block)
    ? block
    : block.replace(CODE_OR_FORMULA, (found, _ticks, formula: string | undefined) =>
        formula && (SIGNS.test(formula) || /^[a-z]$/i.test(formula)) ? `$$${formula}$$` : found,
      );
