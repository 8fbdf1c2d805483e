/** The warning for a request whose result can't be found out any more. */
export const MAY_HAVE_BEEN_CHARGED =
  'This run may have been charged without a result, so look at your usage there before you run it again.';

/** For services that promise to charge nothing when they fail. */
export const NOTHING_CHARGED = 'Nothing was charged.';
