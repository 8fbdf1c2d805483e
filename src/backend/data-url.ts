/** The file as a data URL. Empty if it can't be read. */
export const blobToDataUrl = (file: Blob) =>
  new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => resolve('');
    reader.readAsDataURL(file);
  });

/**
 * The content of a data URL, or of the address of a file in the page's memory. `fetch` reads it in the
 * background, so a large picture doesn't block the page.
 */
export const dataUrlToBlob = async (dataUrl: string) => (await fetch(dataUrl)).blob();
