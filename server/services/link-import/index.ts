/** All about links. Loaded with the first one, since few people begin with it. */
export { listCookieBrowsers, setCookieBrowserPreference } from './cookie-browsers.ts';
export { cancelLinkImport, importLinkMedia } from './import.ts';
export { fetchShownPreview } from './shown-preview.ts';
