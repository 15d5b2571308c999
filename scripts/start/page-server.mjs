// Serves the window's page from its source files during development, and reloads it when they change.
import { createHmac, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { join } from 'node:path';
import { getXdgStateFolder } from './log-file.mjs';

const PROOF_PATH = '/own-page-server/';

/**
 * Signs a text with a key that only this user can read, so that two processes can check whether they belong to the same
 * user.
 */
function sign(text) {
  const folder = getXdgStateFolder('vostrel');
  const file = join(folder, 'page-server-key');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    writeFileSync(file, randomUUID(), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if (error.code !== 'EEXIST') throw error;
  }
  return createHmac('sha256', readFileSync(file)).update(text).digest('hex');
}

/**
 * Returns whether the server at this address belongs to the same user, so that this application can share it. The
 * server of another user must not be used, because the page has all permissions of the application.
 */
async function isOwnServer(address) {
  const question = randomUUID();
  let proof;
  try {
    const response = await fetch(new URL(PROOF_PATH + question, address), {
      signal: AbortSignal.timeout(2000),
    });
    proof = await response.text();
  } catch {
    return false;
  }
  return proof === sign(question);
}

/**
 * Starts the development server for the window's page, or finds one that this user has already started. Returns its
 * address, and a function that ends it if it was started here.
 */
export async function startOrReuseViteServer(projectFolder) {
  const { createServer } = await import('vite');
  // Creates its own HTTP server, because Vite's server would end this process on SIGTERM. The application would then
  // lose its page while it is still quitting.
  const http = createHttpServer();
  const vite = await createServer({
    configFile: join(projectFolder, 'app', 'renderer', 'vite.config.ts'),
    clearScreen: false,
    server: { middlewareMode: true, ws: { server: http } },
  });
  // Answers other start scripts with a proof that this server belongs to the same user, so that they can reuse it.
  http.on('request', (request, response) => {
    if (!request.url.startsWith(PROOF_PATH)) vite.middlewares(request, response);
    else response.end(sign(request.url.slice(PROOF_PATH.length)));
  });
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
    if (!(await isOwnServer(address))) {
      throw new Error(
        `Port ${port} is already in use. End the program that uses it, then try again.`,
      );
    }
    console.log(`Using the development server that is already running at ${address}.`);
    return { address, close: async () => {} };
  }
}
