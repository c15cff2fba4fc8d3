import type { Plugin } from 'vite';
import { SMS_CODE } from './service/families/account';
import { LocalService } from './service';

/** Everybody's recordings and sessions: no page may read them as files. */
const FOLDER = '.local-data';

/** Puts a service beside the page: the local one, or a real one that SERVICE_ORIGIN names. Never part of the build. */
export function localService(): Plugin {
  const origin = process.env.SERVICE_ORIGIN;
  return {
    name: 'local-service',
    config: () => ({
      server: {
        // The service says itself which pages may ask it, and lets them send their cookies.
        cors: false,
        fs: { deny: [`**/${FOLDER}/**`, '**/.git/**', '.env', '.env.*', '*.{key,pem}'] },
        ...(origin && { proxy: { '/api': { target: origin, changeOrigin: true, ws: true } } }),
      },
    }),
    configureServer(server) {
      if (origin) return;
      const service = new LocalService({ folder: FOLDER });
      server.middlewares.use((request, response, next) => {
        service.handle(request, response).then((done) => done || next(), next);
      });
      server.httpServer?.on('upgrade', (request, socket, head) => service.upgrade(request, socket, head));
      server.httpServer?.once('listening', () => setTimeout(() => server.config.logger.info(`  登录：任意 11 位手机号，验证码 ${SMS_CODE}\n`), 50));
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
