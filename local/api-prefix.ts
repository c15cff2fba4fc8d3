/** The path of the API. The page has the same value in `src/net/settings.ts`. */
export const API_PREFIX = '/api/v1/kestrix/';
