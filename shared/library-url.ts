/**
 * The ways in which documents write the address of library media. The last one comes from older
 * versions.
 */
const LIBRARY = /^(?:(?:app:\/\/|\/)?library\/|\/assets\/(?=(?:images|videos|audios)\/))/;

/** A library address in its standard form, `/library/…`. Other addresses stay unchanged. */
export const toLibraryUrl = (url: string) => url.replace(LIBRARY, '/library/');

/** Each window adds its own time stamp to the address of a picture, against caching. */
export const withoutTimeStamp = (address: string) => address.replace(/[?&]t=\d+$/, '');
