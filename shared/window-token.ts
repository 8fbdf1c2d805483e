/** The header in which the page sends the backend the token that it got from the shell. */
export const WINDOW_TOKEN_HEADER = 'X-Morlavex-Window';

/** Where a browser keeps the key with which the page may use a backend that was started by hand. */
export const STORED_BROWSER_KEY = 'morlavex.browser-key';
