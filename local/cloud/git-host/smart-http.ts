import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import {
  getVostrelGitRepositoryPath,
  isProjectId,
} from '../../../base/common/vostrel-git-addresses';
import { flushBranchesToDiskAfterGitCommand } from '../../../base/node/git';
import { getGitExecutablePath } from './host-git';
import type { RepositoryStore } from './repositories';

export type GitService = 'git-upload-pack' | 'git-receive-pack';

/** A request from git: for the list of branches (the advertisement), or to fetch or push. */
export interface GitRequest {
  projectId: string;
  service: GitService;
  isAdvertisement: boolean;
}

const isService = (name: string | null | undefined): name is GitService =>
  name === 'git-upload-pack' || name === 'git-receive-pack';

const GIT_PATH =
  /^\/(?<repository>[^/]+\/(?<projectId>[^/]+)\.git)\/(?<endpoint>info\/refs|git-[a-z-]+)$/;

/** Parses a request. Returns null if it isn't one that git sends. */
export function parseGitRequest(method: string, address: string): GitRequest | null {
  const [path = '', query] = address.split('?');
  const { repository, projectId, endpoint } = GIT_PATH.exec(path)?.groups ?? {};
  if (!isProjectId(projectId) || repository !== getVostrelGitRepositoryPath(projectId)) return null;

  const isAdvertisement = endpoint === 'info/refs';
  const service = isAdvertisement ? new URLSearchParams(query).get('service') : endpoint;
  const expectedMethod = isAdvertisement ? 'GET' : 'POST';
  if (!isService(service) || method !== expectedMethod) return null;
  return { projectId, service, isAdvertisement };
}

/**
 * Encodes a line for git's protocol. The encoded line begins with its length in four hexadecimal digits, including
 * these digits.
 */
const packetLine = (text: string) => `${(text.length + 4).toString(16).padStart(4, '0')}${text}`;

export function createGitHttpHandler(repositories: RepositoryStore) {
  const running = new Set<ChildProcessWithoutNullStreams>();

  async function start({ projectId, service, isAdvertisement }: GitRequest, protocol: unknown) {
    const path = repositories.pathOf(projectId);
    const child = spawn(
      getGitExecutablePath(),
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
    /**
     * Runs git with the request as its input, and sends its output as the response. If a push fails, the output
     * explains why.
     */
    async serve(
      wanted: GitRequest,
      request: IncomingMessage,
      response: ServerResponse,
    ): Promise<void> {
      const { projectId, service, isAdvertisement } = wanted;
      const startedAt = Date.now();
      const child = await start(wanted, request.headers['git-protocol']);
      let errorOutput = '';
      child.stderr.on('data', (chunk) => {
        errorOutput = (errorOutput + chunk).slice(-2000);
      });
      child.once('close', (code) => {
        if (code) console.error(`[git-host] ${service} ended with ${code}: ${errorOutput.trim()}`);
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
        // Ignores errors while the request is passed to git, because git may respond before it has read the whole
        // request. The client may also have disconnected, but then git ends by itself.
        received.catch(() => child.stdin.destroy());
      }
      await pipeline(child.stdout, response, { end: false });
      // Flushes the pushed commits to the disk before the client learns that the push has succeeded.
      if (!isAdvertisement && service === 'git-receive-pack') {
        const repositoryArguments = [`--git-dir=${repositories.pathOf(projectId)}`];
        await flushBranchesToDiskAfterGitCommand(
          repositories.folder,
          startedAt,
          repositoryArguments,
        );
      }
      response.end();
    },

    /**
     * Waits for the running git processes. They end on their own when their clients disconnect. An interrupted push
     * changes nothing.
     */
    async close(): Promise<void> {
      await Promise.all([...running].map((child) => once(child, 'close')));
    },
  };
}
