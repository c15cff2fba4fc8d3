/** Where the API stands; the page has the same value in its settings. */
export const API_PREFIX = '/api/v1/kestrix/';
