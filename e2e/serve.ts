import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { LocalService } from '../local/service';

const TYPES: { [extension: string]: string } = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.json': 'application/json',
  '.png': 'image/png',
};

export interface Host {
  origin: string;
  /** The folder of the built site. Changing it has the effect of a deployment. */
  folder: string;
  /** While true, nothing answers: neither the files nor the service. */
  down: boolean;
  close(): void;
}

/** Starts a web server for the built site and this service. */
export async function serve(service: LocalService): Promise<Host> {
  const sent = new Map<string, Promise<Buffer>>();
  const read = (path: string) => {
    if (!sent.has(path)) sent.set(path, readFile(path).then((content) => gzipSync(content)));
    return sent.get(path)!;
  };
  const server = createServer(async (request, response) => {
    if (host.down) return request.socket.destroy();
    const isHandled = await service.handle(request, response).catch((error: unknown) => {
      // The page was closed during its request: nobody waits for a reply.
      if (request.errored) return true;
      throw error;
    });
    if (isHandled) return;
    const { pathname } = new URL(request.url!, 'http://local');
    const path = extname(pathname) ? pathname : join(pathname, 'index.html');
    try {
      const content = await read(join(host.folder, path));
      response.writeHead(200, {
        'Content-Type': TYPES[extname(path)] ?? 'application/octet-stream',
        'Content-Encoding': 'gzip',
        'Cache-Control': path.includes('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      });
      response.end(content);
    } catch {
      response.writeHead(404).end();
    }
  });
  server.on('upgrade', (request, socket, head) => host.down ? socket.destroy() : service.upgrade(request, socket, head));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const host: Host = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    folder: 'dist',
    down: false,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
  return host;
}
