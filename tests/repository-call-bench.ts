import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { ActorRepositoryHost } from 'vostrel-sidecar-runtime/repository/actor-repository-host';
import { installPackagedGh } from 'vostrel-sidecar-runtime/repository/gh/packaged-program-fixture';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/gh/transport';
import { runGit } from '../base/node/git/run-git-fixture';
import { GitHub, type User } from './github/github';

const TOKEN = 'ghu_ofTheBenchmark';
const REPOSITORY = 'ada/shop';
const COMMAND = ['pr', 'list'];

const run = promisify(execFile);

/** Simulates the cloud service, which is asked for the credentials of the repository once a minute. */
async function startCloud(repositoryId: number) {
  const repository_context = {
    canonical_url: `https://github.com/${REPOSITORY}.git`,
    repositoryId,
    provider: 'github',
    provider_login: 'ada',
    role: 'host',
  };
  const credential = { username: 'x-access-token', password: TOKEN, expires_in: 3600 };
  const answer = { repository_context, ...credential, expires_at: new Date().toISOString() };
  const server = createServer((_request, response) => response.end(JSON.stringify(answer)));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/**
 * Returns how long an agent's calls to `gh` take, and for comparison, how long `gh` takes if it is run directly. The
 * first call isn't counted.
 */
export async function measureRepositoryCalls(rounds: number) {
  const github = await GitHub.start();
  github.tokens.set(TOKEN, { user: github.users[0] as User, isApps: true });
  const { id } = (await github.createRepository(REPOSITORY)) ?? { id: 0 };
  Object.assign(process.env, github.network);
  const cloud = await startCloud(id);
  const work = join(github.folder, 'work');
  await mkdir(work);
  await runGit(['init', '--quiet'], work);
  await runGit(['remote', 'add', 'origin', `https://github.com/${REPOSITORY}.git`], work);
  const { stdout: installed } = await run('which', ['gh']);
  const executablePath = await installPackagedGh(github.folder, await readFile(installed.trim()));
  const identity = { runtimeId: 'runtime', runtimeGeneration: 1, processEpoch: 'now' };
  const host = new ActorRepositoryHost({
    apiBaseUrl: cloud.address,
    getAccessToken: async () => 'token',
    getRuntimeProof: async () => ({ proof: 'proof', ...identity }),
    getRoot: async () => work,
    certificateOf: async () => undefined,
    helperProgramPath: '',
    githubTransport: createGitHubCliTransport({ resourceRoot: github.folder, executablePath }),
  });
  const env = { ...process.env, GH_TOKEN: TOKEN, GH_REPO: REPOSITORY };
  const bare: number[] = [];
  const whole: number[] = [];
  try {
    for (let round = 0; round <= rounds; round += 1) {
      const begin = performance.now();
      await run(executablePath, COMMAND, { cwd: work, env });
      const middle = performance.now();
      const payload = {
        origin_runtime_id: 'runtime',
        runtime_generation: 1,
        process_epoch: 'now',
        args: { provider: 'github', argv: COMMAND },
        invocation_key: String(round),
      };
      const result = await host.invoke(work, payload, { conversationId: 'chat' });
      if (result.exit_code !== 0) throw new Error(result.stderr);
      if (round === 0) continue;
      bare.push(middle - begin);
      whole.push(performance.now() - middle);
    }
  } finally {
    await host.dispose();
    cloud.server.close();
    await github.stop();
  }
  return { bare, whole };
}
