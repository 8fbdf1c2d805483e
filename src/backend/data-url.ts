/** Nothing when the file can't be read. */
export const dataUrlOf = (file: Blob) =>
  new Promise<string>((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => resolve('');
    reader.readAsDataURL(file);
  });

/** Without the page's own thread, which a large picture would keep busy for seconds. */
export const blobOf = async (dataUrl: string) => (await fetch(dataUrl)).blob();
