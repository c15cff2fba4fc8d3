import type { Plugin } from 'vite';
import { LEGAL_DOCUMENTS } from '../../src/legal/documents';
import { renderLegalPage } from './render';

const names: string[] = Object.values(LEGAL_DOCUMENTS).map(([name]) => name);

/** Makes the legal pages from their texts: at build as files, in development at each request. */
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
        // Static hosts differ in which of the two they serve for an address without an ending.
        this.emitFile({ type: 'asset', fileName: `odalen/legal/${name}.html`, source });
        this.emitFile({ type: 'asset', fileName: `odalen/legal/${name}/index.html`, source });
      }
    },
  };
}
