import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { BROWSER_SETTING } from '../../../base/node/find-browser';
import { createTestCheckout, startTestService, type TestCaller } from '../test-service';

export interface Run {
  id: string;
  status: string;
  failure_stage: string | null;
  error: string | null;
  stage_detail: string | null;
  runner_output: string | null;
  cloud_run_uri: string | null;
  deployed: boolean;
  input_names?: string[];
}

/** Returns the files of a Node.js server that responds with a text, its process ID and the requested path. */
export const createTestServerFiles = (responseText: string) => ({
  'package.json': JSON.stringify({ scripts: { start: 'node server.js' } }),
  'server.js': `require('node:http').createServer((request, response) => {
    response.setHeader('Content-Type', 'text/plain');
    response.end(${JSON.stringify(responseText)} + ' ' + process.pid + ' ' + request.url);
  }).on('upgrade', (request, socket) => {
    socket.write('HTTP/1.1 101 Switching Protocols\\r\\nUpgrade: echo\\r\\nConnection: Upgrade\\r\\n\\r\\n');
    socket.pipe(socket);
  }).listen(process.env.PORT, process.env.HOST);`,
});

/** Creates a project with a repository on this computer, whose commits can be published. */
export async function createPublishableTestProject(owner: Pick<TestCaller, 'json'>, name: string) {
  const folder = mkdtempSync(join(tmpdir(), 'published-'));
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.com', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim();
  git('init', '--quiet', '--initial-branch=main');
  const { id } = await owner.json<{ id: string }>('POST', '/projects', {
    name,
    source_provider: 'github',
    checkout: { ...createTestCheckout('laptop', name), local_path: folder },
  });
  const list = async () =>
    (await owner.json<{ runs: Run[] }>('GET', `/deployments?project_id=${id}`)).runs;

  return {
    id,
    folder,
    git,
    list,
    /** Commits only these files. If a name ends with "@", a symbolic link is created, and the content is its target. */
    commit(files: Record<string, string>): string {
      git('rm', '-r', '--quiet', '--ignore-unmatch', '.');
      for (const [file, content] of Object.entries(files)) {
        const path = join(folder, file);
        mkdirSync(dirname(path), { recursive: true });
        if (file.endsWith('@')) symlinkSync(content, path.slice(0, -1));
        else writeFileSync(path, content);
      }
      git('add', '--all');
      git('commit', '--quiet', '--allow-empty', '--message', 'Change the app');
      return git('rev-parse', 'HEAD');
    },
    publish: (commit: string) =>
      owner.json<Run>('POST', '/deployments', {
        project_id: id,
        expected_sha: commit,
        branch: 'main',
        repository_full_name: 'ann/app',
      }),
    /** Waits until a deployment has one of these states, and returns it. */
    async until(run: { id: string }, ...statuses: string[]): Promise<Run> {
      for (;;) {
        const deployment = (await list()).find((other) => other.id === run.id);
        if (deployment && statuses.includes(deployment.status)) return deployment;
        if (deployment && ['live', 'failed', 'cancelled'].includes(deployment.status)) {
          throw new Error(`${deployment.status}: ${deployment.error}\n${deployment.runner_output}`);
        }
        await wait(20);
      }
    },
    remove: () => rmSync(folder, { recursive: true, force: true }),
  };
}

/** Starts a cloud service with two users: `host`, who publishes projects, and `stranger`, who has no access to them. */
export async function startTestPublishingService({ checksPages = false } = {}) {
  // Starting a browser for each publish would take most of the time of these tests.
  if (!checksPages) process.env[BROWSER_SETTING] = 'none';
  const service = await startTestService();
  const host = await service.signIn('host');
  const stranger = await service.signIn('collaborator');
  const opened: { remove(): void }[] = [];
  return {
    service,
    host,
    stranger,
    async open(name: string) {
      const project = await createPublishableTestProject(host, name);
      opened.push(project);
      return project;
    },
    async close() {
      await service.close();
      for (const project of opened) project.remove();
    },
  };
}

export interface BrowserResponse {
  status: number;
  text: string;
  headers: Record<string, unknown>;
}

/** Requests a page like a browser. Unlike browsers, Node.js can't resolve names such as “shop.localhost”. */
export function requestLikeBrowser(
  url: string,
  headers: Record<string, string> = {},
): Promise<BrowserResponse> {
  const { host, port, pathname, search } = new URL(url);
  return new Promise((resolve, reject) => {
    request(
      {
        host: '127.0.0.1',
        port,
        path: pathname + search,
        headers: { Host: host, Accept: 'text/html', ...headers },
      },
      async (answer) =>
        resolve({
          status: answer.statusCode ?? 0,
          text: await text(answer),
          headers: answer.headers,
        }),
    )
      .once('error', reject)
      .end();
  });
}

/** Sends a text to an app over an upgraded connection, as WebSockets use, and returns the reply. */
export function sendMessageOverHttpUpgrade(url: string, message: string): Promise<string> {
  const { host, port } = new URL(url);
  const headers = { Host: host, Connection: 'Upgrade', Upgrade: 'echo' };
  return new Promise((resolve, reject) => {
    request({ host: '127.0.0.1', port, headers })
      .once('error', reject)
      .once('upgrade', (_answer, socket) => {
        socket.write(message);
        socket.once('data', (reply: Buffer) => {
          socket.destroy();
          resolve(String(reply));
        });
      })
      .end();
  });
}
