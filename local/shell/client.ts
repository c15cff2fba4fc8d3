/** The original `fetch`, from before the page replaces it: the shell doesn't share the page's session. */
export const send = window.fetch.bind(window);
