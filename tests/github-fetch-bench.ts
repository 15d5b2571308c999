/*
 * Measures what the GitHub App's credentials add to the time of a `git fetch`. A simulated GitHub
 * and a local cloud service are started, a user connects the App, and a small repository is
 * pushed. Then each round fetches twice: once with plain git and a token obtained beforehand, and
 * once through runGit, which gets its credentials from the registered provider. The process
 * environment is changed for this and restored at the end, so nothing else should run in the
 * process meanwhile.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createGitHubCommands } from '../app/features/project-source/main/custody/github/github-commands';
import { GitHubProjectCredentials } from '../app/features/project-source/main/custody/github/project-credentials';
import { commitFile, makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git';
import { registerGitEnvironmentProvider } from '../base/node/git/network-environment';
import { readGitHubAppSettings } from '../local/cloud/github/github-app';
import { connectSimulatedAgentRuntime } from '../local/cloud/test-clients';
import { startTestService, type TestCaller } from '../local/cloud/test-service';
import { GitHub, type User } from './github/github';
import { measureTime, median, runPlainGit } from './large-project';

const ROUNDS = 15;

/** Connects the GitHub App, like a user who confirms it on GitHub's page. */
async function connect(github: GitHub, ann: TestCaller, user: User): Promise<void> {
  const route = '/github/connection/device';
  const started = await ann.json<{ flow_id: string; user_code: string }>('POST', `${route}/start`);
  // Stands for the user entering the code on GitHub's page. It has to come before the poll, which
  // completes the connection.
  github.devices.set(started.user_code, user);
  await ann.json('POST', `${route}/poll`, { flow_id: started.flow_id });
}

function commandsOf(address: string, ann: TestCaller, { login, id }: User) {
  const credentials = new GitHubProjectCredentials({
    apiBaseUrl: address,
    getAccountId: () => ann.id,
    getAccessToken: async () => ann.token,
    // The proof and the runtime id have to match what measureGitHubFetch registers with the
    // service: the id `runtime` and the SHA-256 digest of the text `proof`.
    getRuntimeProof: async () => ({
      proof: 'proof',
      runtimeId: 'runtime',
      runtimeGeneration: 1,
      processEpoch: '',
      expiresAt: new Date(Date.now() + 3_600_000).toISOString(),
    }),
    listProjects: () => ann.json('GET', '/projects'),
  });
  const commandCredential = (scope = {}) =>
    credentials.credential(scope, { login, accountId: id }, 1);
  return { commandCredential, ...createGitHubCommands({ commandCredential }) };
}

/**
 * Returns how many times longer a fetch with the credentials of the GitHub App takes than the same fetch with plain
 * git.
 */
export async function measureGitHubFetch(): Promise<number> {
  const github = await GitHub.start();
  const service = await startTestService(undefined, {
    githubApp: readGitHubAppSettings(github.settings),
  });
  const home = await realpath(await mkdtemp(join(tmpdir(), 'fetch-')));
  const before = { ...process.env };
  delete process.env.GIT_SSL_CAINFO;
  process.env.HOME = home;
  // Does nothing until a provider is registered, so the finally block can call it even if an
  // earlier step fails.
  let uninstall = () => {};
  try {
    const [ada] = github.users as [User];
    await github.signIn(home, null);
    const ann = await service.signIn('host');
    const digest = createHash('sha256').update('proof').digest('hex');
    await connectSimulatedAgentRuntime(service.address, ann.token, 'runtime', [], digest);
    await connect(github, ann, ada);

    const work = join(home, 'shop');
    await mkdir(work);
    await makeRepository(work);
    // Remembers the first commit before the second one is made. The measurement later resets the
    // remote branch to it.
    const first = await runGit(['rev-parse', 'HEAD'], work);
    await commitFile(work, 'a.txt', 'second');
    await github.createRepository('ada/shop');
    await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], work);
    const { commandCredential, githubGitCommandEnvironment } = commandsOf(
      service.address,
      ann,
      ada,
    );
    uninstall = registerGitEnvironmentProvider(githubGitCommandEnvironment);
    await runGit(['push', '-q', 'origin', 'main'], work, { gitPath: 'git' });

    const { token } = await commandCredential({ cwd: work, purpose: 'read' });
    // Git over HTTPS accepts the token as the password of the user x-access-token. Basic
    // authentication encodes both as one Base64 text.
    const login = Buffer.from(`x-access-token:${token}`).toString('base64');
    const header = `http.https://github.com/.extraheader=AUTHORIZATION: basic ${login}`;
    const words = ['fetch', '--quiet', 'origin', 'main'];
    // Moves the local record of origin's main back to the first commit, so each fetch finds
    // something to update. The second commit is already in the repository, so the times consist
    // mostly of the connection and the credentials.
    const forget = () => runGit(['update-ref', 'refs/remotes/origin/main', first], work);
    const [plain, ours]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      await forget();
      plain.push(await measureTime(() => runPlainGit(work, '-c', header, ...words)));
      await forget();
      ours.push(await measureTime(() => runGit(words, work, { gitPath: 'git' })));
    }
    // 1 means no extra cost. With medians of 300 ms and 200 ms the result is 1.5.
    return median(ours) / median(plain);
  } finally {
    uninstall();
    process.env = before;
    await service.close();
    await github.stop();
    await rm(home, { recursive: true });
  }
}
