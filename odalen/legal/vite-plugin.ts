import type { Plugin } from 'vite';
import { LEGAL_DOCUMENTS } from '../../src/legal/documents';
import { renderLegalPage } from './render';

const names: string[] = Object.values(LEGAL_DOCUMENTS).map(([name]) => name);

/** Renders the legal pages: as files in a build, on each request in development. */
export function legalPages(): Plugin {
  let env: { [variable: string]: string } = {};
  return {
    name: 'legal-pages',
    configResolved(config) {
      ({ env } = config);
    },
    configureServer(server) {
      server.middlewares.use('/odalen/legal', (request, response, next) => {
        const name = request.url!.split('?')[0]!.replaceAll('/', '');
        if (!names.includes(name)) return next();
        response.setHeader('Content-Type', 'text/html; charset=utf-8');
        response.end(renderLegalPage(name, env));
      });
    },
    generateBundle() {
      for (const name of names) {
        const source = renderLegalPage(name, env);
        // Written twice, because static hosts differ in the file that they serve for an address without an extension.
        this.emitFile({ type: 'asset', fileName: `odalen/legal/${name}.html`, source });
        this.emitFile({ type: 'asset', fileName: `odalen/legal/${name}/index.html`, source });
      }
    },
  };
}
