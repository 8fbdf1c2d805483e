/** The warning for a request whose result can't be found out any more. */
export const MAY_HAVE_BEEN_CHARGED =
  'This run may have been charged without a result, so look at your usage there before you run it again.';
