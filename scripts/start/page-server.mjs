// Serves the window's page from its sources and reloads it as they change.
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { join } from 'node:path';

/** Two applications in development share one server. */
async function isServing(address) {
  const answer = await fetch(new URL('/@vite/client', address), {
    signal: AbortSignal.timeout(2000),
  }).catch(() => null);
  return answer?.ok ?? false;
}

export async function servePage(root) {
  const { createServer } = await import('vite');
  // On a server of our own: Vite's would end this process at the first signal, before the
  // application has quit.
  const http = createHttpServer();
  const vite = await createServer({
    configFile: join(root, 'app', 'renderer', 'vite.config.ts'),
    clearScreen: false,
    server: { middlewareMode: true, ws: { server: http } },
  });
  http.on('request', vite.middlewares);
  const { host, port } = vite.config.server;
  const address = `http://${host}:${port}`;
  const close = async () => {
    await vite.close();
    http.closeAllConnections();
    http.close();
  };
  try {
    http.listen(port, host);
    await once(http, 'listening');
    return { address, close };
  } catch (error) {
    await close();
    if (error.code !== 'EADDRINUSE') throw error;
    if (!(await isServing(address))) {
      throw new Error(`Port ${port}, which the page needs in development, is taken.`);
    }
    console.log(`The page comes from the server that runs at ${address} already.`);
    return { address, close: async () => {} };
  }
}
