/** The shell's own client: it was here before the page put its request layer in place, and knows nobody's session. */
export const send = window.fetch.bind(window);
