import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Plugin } from 'vite';
import { SMS_CODE } from './service/families/account';
import { LocalService } from './service';

/** Puts a service beside the page: the local one, or a real one that SERVICE_ORIGIN names. Never part of the build. */
export function localService(service?: LocalService): Plugin {
  const origin = process.env.SERVICE_ORIGIN;
  const attach = (server: { middlewares: { use(handler: Middleware): void }; httpServer: unknown }, own: LocalService) => {
    server.middlewares.use((request, response, next) => {
      own.handle(request, response).then((done) => done || next(), next);
    });
    (server.httpServer as Server | null)?.on('upgrade', (request, socket, head) => own.upgrade(request, socket, head));
  };
  return {
    name: 'local-service',
    config: () => (origin ? { server: { proxy: { '/api': { target: origin, changeOrigin: true, ws: true } } } } : {}),
    configureServer(server) {
      if (origin) return;
      attach(server, service ?? new LocalService({ folder: '.local-data' }));
      server.httpServer?.once('listening', () => setTimeout(() => server.config.logger.info(`  登录：任意 11 位手机号，验证码 ${SMS_CODE}\n`), 50));
    },
    configurePreviewServer(server) {
      if (service) attach(server, service);
    },
    transformIndexHtml: {
      order: 'pre',
      handler: (_, { server, originalUrl }) =>
        server && originalUrl?.includes('shell=local')
          ? [{ tag: 'script', attrs: { type: 'module', src: '/local/shell/index.ts' }, injectTo: 'head-prepend' }]
          : [],
    },
  };
}

type Middleware = (request: IncomingMessage, response: ServerResponse, next: (error?: unknown) => void) => void;
