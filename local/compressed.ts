import { existsSync, readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Plugin } from 'vite';

const TYPES: { [extension: string]: string } = { '.js': 'text/javascript', '.css': 'text/css', '.html': 'text/html; charset=utf-8' };

/** Sends the built site's texts compressed, as every web server does. */
export function compressed(): Plugin {
  const files = new Map<string, Buffer>();
  return {
    name: 'compressed',
    configurePreviewServer({ middlewares, config }) {
      middlewares.use((request, response, next) => {
        const { pathname } = new URL(request.url!, 'http://local');
        const path = join(config.build.outDir, pathname.endsWith('/') ? `${pathname}index.html` : pathname);
        const type = TYPES[extname(path)];
        if (!type || path.includes('..') || !existsSync(path)) return next();
        if (!files.has(path)) files.set(path, gzipSync(readFileSync(path)));
        response.writeHead(200, { 'Content-Type': type, 'Content-Encoding': 'gzip', 'Cache-Control': pathname.includes('/assets/') ? 'max-age=31536000, immutable' : 'no-cache' });
        response.end(files.get(path));
      });
    },
  };
}
