// Serves the window's page from its sources and reloads it as they change.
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
  const server = await createServer({
    configFile: join(root, 'app', 'renderer', 'vite.config.ts'),
    clearScreen: false,
  });
  const { host, port } = server.config.server;
  const address = `http://${host}:${port}`;
  try {
    await server.listen();
  } catch (error) {
    await server.close();
    if (!(await isServing(address))) throw error;
    console.log(`The page comes from the server that runs at ${address} already.`);
    return { address, close: async () => {} };
  }
  return { address, close: () => server.close() };
}
