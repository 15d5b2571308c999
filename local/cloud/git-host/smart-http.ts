import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { getVostrelGitRepositoryPath, isProjectId } from '../../../base/common/vostrel-git-addresses';
import { flushAfterGitCommand } from '../../../base/node/git';
import { getHostGitPath } from './host-git';
import type { RepositoryStore } from './repositories';

export type GitService = 'git-upload-pack' | 'git-receive-pack';

/** What a client wants of a repository: to hear its branches, or to fetch or push. */
export interface GitRequest {
  projectId: string;
  service: GitService;
  isAdvertisement: boolean;
}

const isService = (name: string | null | undefined): name is GitService =>
  name === 'git-upload-pack' || name === 'git-receive-pack';

/** Null for whatever git doesn't ask. */
export function parseGitRequest(method: string, address: string): GitRequest | null {
  const [path = '', query] = address.split('?');
  const [, repository, projectId = '', place] =
    /^\/([^/]+\/([^/]+)\.git)\/(info\/refs|git-[a-z-]+)$/.exec(path) ?? [];
  if (!isProjectId(projectId) || repository !== getVostrelGitRepositoryPath(projectId)) return null;
  const isAdvertisement = place === 'info/refs';
  const service = isAdvertisement ? new URLSearchParams(query).get('service') : place;
  if (!isService(service) || method !== (isAdvertisement ? 'GET' : 'POST')) return null;
  return { projectId, service, isAdvertisement };
}

/** A line as git counts it: its length comes first, with the four digits that say it. */
const packetLine = (text: string) => `${(text.length + 4).toString(16).padStart(4, '0')}${text}`;

export function createGitHttpHandler(repositories: RepositoryStore) {
  const running = new Set<ChildProcessWithoutNullStreams>();

  async function start({ projectId, service, isAdvertisement }: GitRequest, protocol: unknown) {
    const path = repositories.pathOf(projectId);
    const child = spawn(
      getHostGitPath(),
      [
        `--git-dir=${path}`,
        service.replace('git-', ''),
        '--stateless-rpc',
        ...(isAdvertisement ? ['--advertise-refs'] : []),
        path,
      ],
      {
        env: {
          ...repositories.environment(),
          ...(typeof protocol === 'string' && { GIT_PROTOCOL: protocol }),
        },
      },
    );
    await once(child, 'spawn');
    running.add(child);
    child.once('close', () => running.delete(child));
    return child;
  }

  return {
    /** Streams both ways; git itself says in its answer what went wrong with a push. */
    async serve(
      wanted: GitRequest,
      request: IncomingMessage,
      response: ServerResponse,
    ): Promise<void> {
      const { projectId, service, isAdvertisement } = wanted;
      const since = Date.now();
      const child = await start(wanted, request.headers['git-protocol']);
      let complaint = '';
      child.stderr.on('data', (chunk) => {
        complaint = (complaint + chunk).slice(-2000);
      });
      child.once('close', (code) => {
        if (code) console.error(`[git-host] ${service} ended with ${code}: ${complaint.trim()}`);
      });
      response.writeHead(200, {
        'Content-Type': `application/x-${service}-${isAdvertisement ? 'advertisement' : 'result'}`,
        'Cache-Control': 'no-cache',
      });
      if (isAdvertisement) {
        child.stdin.end();
        response.write(`${packetLine(`# service=${service}\n`)}0000`);
      } else {
        const isPacked = request.headers['content-encoding'] === 'gzip';
        const received = isPacked
          ? pipeline(request, createGunzip(), child.stdin)
          : pipeline(request, child.stdin);
        // Git may have answered before it read everything, and a client may go: git notices both.
        received.catch(() => child.stdin.destroy());
      }
      await pipeline(child.stdout, response, { end: false });
      // Only then the client hears that its push is there.
      if (!isAdvertisement && service === 'git-receive-pack') {
        const place = [`--git-dir=${repositories.pathOf(projectId)}`];
        await flushAfterGitCommand(repositories.folder, since, place);
      }
      response.end();
    },

    /** Git ends by itself once its client is gone; a push is whole or leaves no trace. */
    async close(): Promise<void> {
      await Promise.all([...running].map((child) => once(child, 'close')));
    },
  };
}
