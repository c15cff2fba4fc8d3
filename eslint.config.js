import { readdirSync } from 'node:fs';
import tseslint from 'typescript-eslint';

/** A feature may import features before it in this list, none after it. */
const features = [
  'legal', 'account', 'search', 'messages', 'pipeline', 'imports', 'recording',
  'library', 'detail', 'translation', 'assistant', 'me', 'memory', 'card',
];

for (const { name } of readdirSync(new URL('src', import.meta.url), { withFileTypes: true }).filter((entry) => entry.isDirectory())) {
  if (['shell', 'net', 'core', ...features].includes(name)) continue;
  throw new Error(`src/${name}/ has no place among the features in eslint.config.js`);
}

/** What some of the oldest browsers in the README lack. TypeScript doesn't notice. */
const tooNew = [
  { object: 'AbortSignal', property: 'any' },
  { object: 'URL', property: 'canParse' },
  { object: 'URL', property: 'parse' },
  { property: 'checkVisibility' },
  { property: 'moveBefore' },
  { property: 'showPopover' },
  { property: 'startViewTransition' },
].map((api) => ({ ...api, message: 'The oldest browsers that are served lack it.' }));

/** Forbids a folder to import from `forbidden`, and from `inner` anything but its index. */
function layer(folder, forbidden, inner = []) {
  const patterns = [
    forbidden.length > 0 && {
      regex: `^(\\.\\./)+(${forbidden.join('|')})(/|$)`,
      message: `${folder}/ must not import this folder: features import core, net, shell and earlier features.`,
    },
    inner.length > 0 && {
      regex: `^(\\.\\./)+(${inner.join('|')})/(?!index(\\.ts)?$)`,
      message: 'Use another feature through its index.ts.',
    },
  ];
  return { files: [`src/${folder}/**/*.ts`], rules: { 'no-restricted-imports': ['error', { patterns: patterns.filter(Boolean) }] } };
}

export default tseslint.config(
  { ignores: ['dist/', '.cache/', '.local-data/', 'test-results/', 'playwright-report/'] },
  ...tseslint.configs.recommended,
  {
    rules: {
      eqeqeq: 'error',
      'max-len': ['error', { code: 140, ignoreStrings: true, ignoreTemplateLiterals: true, ignoreRegExpLiterals: true }],
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' }],
    },
  },
  {
    files: ['src/**/*.ts'],
    languageOptions: { parserOptions: { projectService: true } },
    rules: {
      // Errors of promises without a handler are lost. `void` marks those where that is intended.
      '@typescript-eslint/no-floating-promises': 'error',
      'no-restricted-syntax': ['error', {
        selector: 'Literal[regex.pattern=/\\(\\?<[=!]/]',
        message: 'Safari before 16.4 refuses the whole file for a lookbehind.',
      }, {
        selector: 'TemplateElement[value.raw=/role="?(status|log)|aria-live/]',
        message: 'Screen readers read live regions again from their beginning. Use `announce` or `told`.',
      }],
      'no-restricted-properties': ['error',
        { property: 'innerHTML', message: 'Use a lit-html template, or SafeHtml for rendered Markdown.' },
        { property: 'outerHTML', message: 'Use a lit-html template.' },
        { property: 'insertAdjacentHTML', message: 'Use a lit-html template.' },
        { object: 'window', property: '__kxFetchJson', message: 'It is there for scripts outside. Use `read`.' },
        ...tooNew,
      ],
    },
  },
  {
    files: features.map((feature) => `src/${feature}/**/*.ts`),
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-globals': [
        'error',
        { name: 'fetch', message: 'Ask the service with `read` and `send`; `fetchFile` is for sound and files.' },
      ],
    },
  },
  layer('shell', ['net', 'core', ...features]),
  layer('net', ['core', ...features]),
  layer('core', features),
  ...features.map((feature, place) => layer(feature, features.slice(place + 1), features.slice(0, place))),
);
