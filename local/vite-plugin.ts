import type { Plugin, ProxyOptions } from 'vite';
import { SMS_CODE } from './service/families/account';
import { LocalService } from './service';

/** Holds the recordings and sessions of all local users: the dev server must not serve it. */
const FOLDER = '.local-data';

/** An uploaded "recording" may be a web page: opened at its address, its scripts could read the user's session. */
const sandboxReplies: ProxyOptions['configure'] = (proxy) =>
  proxy.on('proxyRes', ({ headers }) => (headers['content-security-policy'] = 'sandbox'));

/** Adds the API to the dev server: the local service, or the one at SERVICE_ORIGIN. Not part of the build. */
export function localService(): Plugin {
  const origin = process.env.SERVICE_ORIGIN;
  return {
    name: 'local-service',
    config: () => ({
      server: {
        // The service sends its own CORS headers, which allow cookies.
        cors: false,
        fs: { deny: [`**/${FOLDER}/**`, '**/.git/**', '.env', '.env.*', '*.{key,pem}'] },
        ...(origin && { proxy: { '/api': { target: origin, changeOrigin: true, ws: true, configure: sandboxReplies } } }),
      },
    }),
    configureServer(server) {
      if (origin) return;
      const service = new LocalService({ folder: FOLDER });
      server.middlewares.use((request, response, next) => {
        service.handle(request, response).then((done) => done || next(), next);
      });
      server.httpServer?.on('upgrade', (request, socket, head) => service.upgrade(request, socket, head));
      const showLogin = () => server.config.logger.info(`  登录：任意 11 位手机号，验证码 ${SMS_CODE}\n`);
      server.httpServer?.once('listening', () => setTimeout(showLogin, 50));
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
