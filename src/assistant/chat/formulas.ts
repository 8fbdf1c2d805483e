const CODE_BLOCK = /^\s*(?:`{3}|~{3})/;
/**
 * Matches inline code, and texts between two dollar signs without spaces inside or words around them.
 */
const CODE_OR_FORMULA = /(`+)[\s\S]*?\1|(?<![\\$\w])\$(?![\s$])([^$\n]*?[^$\s\\])\$(?![$\w])/g;
const SIGNS = /[\\^_=+*/<>]/;

/**
 * Puts formulas between double dollar signs, which the plugin needs, instead of single ones. Amounts of
 * money, as in "$5 and $6", stay unchanged.
 */
export const markFormulas = (block: string) =>
  CODE_BLOCK.test(block)
    ? block
    : block.replace(CODE_OR_FORMULA, (found, _ticks, formula: string | undefined) =>
        formula && (SIGNS.test(formula) || /^[a-z]$/i.test(formula)) ? `$$${formula}$$` : found,
      );
