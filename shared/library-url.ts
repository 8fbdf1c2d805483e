/** The forms in which documents name media of the library; the last one stands in older ones. */
const LIBRARY = /^(?:(?:app:\/\/|\/)?library\/|\/assets\/(?=(?:images|videos|audios)\/))/;

/** The one form that the whole application takes; any other address stays as it is. */
export const toLibraryUrl = (url: string) => url.replace(LIBRARY, '/library/');
