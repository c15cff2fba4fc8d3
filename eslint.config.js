import tseslint from 'typescript-eslint';

const features = ['account', 'recording', 'pipeline', 'imports', 'detail', 'library', 'translation', 'assistant', 'memory', 'card', 'me', 'legal'];

/** Imports point one way: features, core, net, shell. A feature is used through its index alone. */
function layer(folder, forbidden) {
  return {
    files: [`src/${folder}/**/*.ts`],
    rules: {
      'no-restricted-imports': ['error', {
        patterns: [{
          regex: `^(\\.\\./)+(${forbidden.join('|')})(/|$)`,
          message: `${folder}/ must not import this folder: imports point features → core → net → shell.`,
        }],
      }],
    },
  };
}

export default tseslint.config(
  { ignores: ['dist/', '.cache/', '.local-data/', 'test-results/', 'playwright-report/'] },
  ...tseslint.configs.recommended,
  {
    rules: {
      eqeqeq: 'error',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrors: 'none' }],
    },
  },
  {
    files: ['src/**/*.ts'],
    rules: {
      'no-restricted-properties': ['error',
        { property: 'innerHTML', message: 'Use a lit-html template, or SafeHtml for rendered Markdown.' },
        { property: 'outerHTML', message: 'Use a lit-html template.' },
        { property: 'insertAdjacentHTML', message: 'Use a lit-html template.' },
      ],
    },
  },
  layer('shell', ['net', 'core', ...features]),
  layer('net', ['core', ...features]),
  layer('core', features),
  ...features.map((feature) => ({
    files: [`src/${feature}/**/*.ts`],
    rules: {
      'no-restricted-imports': ['error', {
        patterns: [{
          regex: `^(\\.\\./)+(${features.filter((other) => other !== feature).join('|')})/(?!index(\\.ts)?$)`,
          message: 'Use another feature through its index.ts.',
        }],
      }],
    },
  })),
);
