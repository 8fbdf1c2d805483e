let loading: Promise<typeof import('sharp')['default']> | undefined;

/** The image library takes a while to load, so it comes with the first picture that needs it. */
export function loadImageLibrary() {
  loading ??= import('sharp').then(({ default: sharp }) => {
    // It would remember files by name and show the old picture after one was replaced.
    sharp.cache(false);
    return sharp;
  });
  return loading;
}
