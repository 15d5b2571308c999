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

/** Git's own way into the service: an address of its own, since clients accept only https for it. */
export function createGitServer({ requests, repositories, dataFolder, now }: GitServerOptions) {
  let server: Server | undefined;

  async function open() {
    await repositories.open();
    const { certificate, key } = await loadOrCreateCertificate(repositories.folder, now());
    const opened = createServer({ cert: certificate, key }, (request, response) => {
      void requests.answer(originOf(opened), request, response);
    });
    // The first push of a large project takes as long as it takes.
    opened.requestTimeout = 0;
    await listenOnStoredPort(opened, { folder: dataFolder, name: 'git-port' });
    server = opened;
    return { address: originOf(opened), certificate };
  }

  let opening: ReturnType<typeof open> | undefined;

  return {
    /** Where git finds the host. Null while another program has its port; the next question tries again. */
    async place() {
      opening ??= open();
      return opening.catch((error) => {
        opening = undefined;
        console.error('[git-host] Vostrel Git cannot be offered:', error);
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
