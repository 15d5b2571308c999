import { createServer, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import { listenOnStoredPort } from '../stored-port';
import { loadOrCreateCertificate } from './certificate';
import type { GitRequestHandler } from './git-requests';
import type { RepositoryStore } from './repositories';

export interface GitServerOptions {
  requests: GitRequestHandler;
  repositories: RepositoryStore;
  dataFolder: string;
  now(): number;
}

const originOf = (server: Server) => `https://127.0.0.1:${(server.address() as AddressInfo).port}`;

/** Creates the HTTPS server for git. It has a port of its own, because the rest of the service uses HTTP. */
export function createGitServer({ requests, repositories, dataFolder, now }: GitServerOptions) {
  let server: Server | undefined;

  async function open() {
    await repositories.open();
    const { certificate, key } = await loadOrCreateCertificate(repositories.folder, now());
    const newServer = createServer({ cert: certificate, key }, (request, response) => {
      void requests.answer(originOf(newServer), request, response);
    });
    // There is no time limit, because the first push of a large project can take very long.
    newServer.requestTimeout = 0;
    await listenOnStoredPort(newServer, { folder: dataFolder, name: 'git-port' });
    server = newServer;
    return { address: originOf(newServer), certificate };
  }

  let opening: ReturnType<typeof open> | undefined;

  return {
    /**
     * Returns the address and certificate of the git host, or null while another program is using its port. The next
     * call tries again.
     */
    async getEndpoint() {
      opening ??= open();
      return opening.catch((error) => {
        opening = undefined;
        console.error('[git-host] Vostrel Git could not be started:', error);
        return null;
      });
    },

    async close(): Promise<void> {
      await opening?.catch(() => {});
      server?.close();
      server?.closeAllConnections();
      await requests.close();
    },
  };
}
