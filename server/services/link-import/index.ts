/**
 * The module for link previews and imports. It is loaded when first used, so that it doesn't delay
 * the start.
 */
export { listCookieBrowsers, setCookieBrowserPreference } from './cookie-browsers.ts';
export { cancelLinkImport, importLinkMedia } from './import.ts';
export { fetchPreviewWithPictures } from './shown-preview.ts';
