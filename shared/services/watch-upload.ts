import type { Upload } from './provider-status.ts';

/** Orders with fewer bytes are sent in a moment. */
export const LARGE_ORDER = 256 * 1024;
const SLOW_AFTER_MS = 3000;

/** Tells when the upload of an order takes long, and calls `cancel` when the person cancels it meanwhile. */
export function watchUpload(
  { cancelSignal, onSlow, onSent }: Upload,
  cancel: () => void,
  slowAfterMs = SLOW_AFTER_MS,
) {
  let isSlow = false;
  const timer = setTimeout(() => {
    isSlow = true;
    onSlow();
  }, slowAfterMs);
  cancelSignal?.addEventListener('abort', cancel);
  const stop = () => {
    clearTimeout(timer);
    cancelSignal?.removeEventListener('abort', cancel);
  };
  return {
    stop,
    /** To be called when the service has the whole order. */
    end() {
      stop();
      if (isSlow) onSent();
    },
  };
}
