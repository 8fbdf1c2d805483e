/** In which the page shows the backend the token that the shell gave it. */
export const WINDOW_TOKEN_HEADER = 'X-Morlavex-Window';
