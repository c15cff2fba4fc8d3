import { defineConfig } from 'vite';
import { localService } from './local/vite-plugin';
import { legalPages } from './odalen/legal/vite-plugin';

export default defineConfig({
  appType: 'mpa',
  plugins: [localService(), legalPages()],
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
