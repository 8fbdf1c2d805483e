/** The header in which the page sends the backend the token that it got from the shell. */
export const WINDOW_TOKEN_HEADER = 'X-Morlavex-Window';
