// Both are raised with each release.

/** The version of the page, as people see it. */
export const PAGE_VERSION = '0.7.0';

/** Names the build in the diagnostics for support. */
export const PAGE_BUILD = `2026-06-12-v${PAGE_VERSION}-cards-graph`;
