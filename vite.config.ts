import { defineConfig, type Plugin } from 'vite';
import { localService } from './local/vite-plugin';
import { legalPages } from './odalen/legal/vite-plugin';
import { offlineWorker } from './odalen/offline/vite-plugin';

/** The first paint waits for the script, which fills the screen from its caches: no empty frame shows before. */
const paintFilled: Plugin = {
  name: 'paint-filled',
  transformIndexHtml: { order: 'post', handler: (page) => page.replaceAll('<script type="module"', '<script type="module" blocking="render"') },
};

export default defineConfig({
  appType: 'mpa',
  plugins: [localService(), legalPages(), paintFilled, offlineWorker()],
  // What only the operator can say also stands in the app.
  envPrefix: ['VITE_', 'OPERATOR_'],
  // "localhost" stands for a page inside the shell, which talks to the production service.
  server: { host: '127.0.0.1', port: 5180, open: false },
  build: {
    target: 'es2022',
    assetsDir: 'odalen/assets',
    rolldownOptions: {
      input: { root: 'index.html', app: 'odalen/app/index.html' },
    },
  },
});
