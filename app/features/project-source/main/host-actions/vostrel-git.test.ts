/*
 * Tests Vostrel Git from both sides that an agent uses, against a local test service. The first
 * test pushes with plain git and varies the environment; the second sends `pr` command lines
 * through the repository adapter and follows pull requests from creation to merge. Both share the
 * service, the owner and the hosted project of the setup, and open a session of their own with
 * `openClient`. That function also returns the session's channel to the cloud, from which the
 * adapter gets its credentials.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { RepositoryRuntimeProofResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { buildCredentialHelper } from 'vostrel-sidecar-runtime/repository/credential-helper-fixture';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/github-cli';
import { createManagedCall } from 'vostrel-sidecar-runtime/repository/managed-call';
import { runManaged } from 'vostrel-sidecar-runtime/repository/managed-command-line';
import { ForgeRepositoryAdapter } from 'vostrel-sidecar-runtime/repository/managed-repository';
import { connectRepositoryApplication } from 'vostrel-sidecar-runtime/repository/repository-application';
import type { AskCloud } from 'vostrel-sidecar-runtime/repository/repository-session';
import { runProgram } from '../../../../../base/node/run-program';
import {
  type HostedProject,
  openHostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import { linkRuntime } from '../../../../../local/cloud/test-clients';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import { configureManagedRemote } from '../publishing/managed-remote';
import { closeRepositoryApplications } from './repository-application';
import { desktopRepositoryApplicationResolver } from './repository-session';

let service: TestService;
let owner: TestCaller;
let runtime: Awaited<ReturnType<typeof linkRuntime>>;
let project: HostedProject;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  // Hash of the proof that `openClient` presents. The runtime is linked with the hash and the
  // session with the text itself, so the two have to agree.
  const digest = createHash('sha256').update('proof').digest('hex');
  runtime = await linkRuntime(service.address, owner.token, 'runtime', [], digest);
  project = await openHostedProject(owner, 'shop');
  await project.mint();
});
// Sessions end while the service still runs, and the service stops after everything that uses it.
afterAll(async () => {
  await closeRepositoryApplications();
  runtime.close();
  await project.remove();
  await service.close();
});

/**
 * The shape to which the cloud's untyped answer is cast below; nothing checks it at run time.
 */
interface Credential {
  username: string;
  password: string;
}

async function openClient() {
  // Filled in by the wrapper below while the resolver connects, so it has no value until `resolve`
  // has finished.
  let backend: AskCloud | undefined;
  const proof = { proof: 'proof', repositoryClientAvailable: true };
  const resolve = desktopRepositoryApplicationResolver({
    apiBaseUrl: service.address,
    getAccountId: () => owner.id,
    getAccessToken: async () => owner.token,
    getRuntimeProof: async () => RepositoryRuntimeProofResponse.fromPartial(proof),
    projectId: async () => project.id,
    // Passes the options on unchanged and merely keeps the `backend`, which the returned client
    // isn't asked for.
    connectRepositoryApplication(options) {
      backend = options.backend;
      return connectRepositoryApplication(options);
    },
    host: {
      helperProgramPath: await buildCredentialHelper(project.folder),
      gitPath: 'git',
      githubTransport: createGitHubCliTransport({ resourceRoot: '/', executablePath: '/gh' }),
      certificateOf: async () => project.certificate,
    },
  });
  const client = await resolve(project.work);
  // `backend` is also missing if the resolver returned a client without calling the wrapper.
  if (!client || !backend) throw new Error('No session was opened.');
  return { client, backend };
}

/** Without a way to sign in there. */
const connectCheckout = (remoteUrl: string) =>
  configureManagedRemote(project.work, {
    ...{ remoteUrl, credentialHelper: '' },
    certificate: join(project.folder, 'certificate.pem'),
  });

it("takes what git pushes with a session's environment and nothing else", async () => {
  const { client } = await openClient();
  // Needs the open session, whose `canonicalUrl` becomes the remote.
  await connectCheckout(client.canonicalUrl);
  const first = await project.commit('a.txt', 'first');
  const push = (env: NodeJS.ProcessEnv) =>
    runProgram('git', ['push', 'origin', 'main'], { cwd: project.work, env });
  // Git would otherwise ask for a user name and wait; with this variable it fails at once.
  expect((await push({ GIT_TERMINAL_PROMPT: '0' })).code).not.toBe(0);
  expect(await push(await client.environment())).toMatchObject({ code: 0 });
  expect(await project.git('rev-parse', 'origin/main')).toBe(first);

  const base = {
    ...{ GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'user.name', GIT_CONFIG_VALUE_0: 'Ada' },
    GH_TOKEN: 'secret',
  };
  const { env } = await client.managedTransport(client.canonicalUrl, base);
  // One entry came in and eight come out, with the caller's still at index 0, so seven were
  // appended. `GH_TOKEN` must not reach git.
  expect(env).toMatchObject({ GIT_CONFIG_COUNT: '8', GIT_CONFIG_VALUE_0: 'Ada' });
  expect(env).not.toHaveProperty('GH_TOKEN');
  await client.close();
  // The environment was made before the session closed, so this shows that closing ends
  // credentials already handed out.
  expect(await push(env)).not.toMatchObject({ code: 0 });
});

it('does all that an agent can write on its command line', async () => {
  const { client, backend } = await openClient();
  const { certificate, git } = project;
  const adapter = new ForgeRepositoryAdapter({
    repository: client.repository,
    prUrl: (number) => `${project.origin}/pulls/${number}`,
    call: createManagedCall({
      ...{ canonicalUrl: client.canonicalUrl, certificate },
      credential: async () =>
        (await backend('credential', { credential_kind: 'api' })) as Credential,
    }),
  });
  // Splits at single spaces and knows no quotes, so an option's value has to be one word. Longer
  // texts go through `stdin` with `--body-file -`.
  const run = async (line: string, stdin?: string) => {
    const { exit_code, stderr, stdout } = await runManaged(adapter, {
      argv: ['pr', ...line.split(' ')],
      stdin,
    });
    // Holds for commands that succeed. A refused merge doesn't get here, because `runManaged`
    // rejects, and the `rejects` expectations below read that error.
    expect([exit_code, stderr]).toEqual([0, '']);
    return JSON.parse(stdout).data;
  };
  // Branches are pushed to this address and not to `origin`, so they don't depend on the session's
  // environment.
  const address = project.address(await project.mint());
  const pushBranch = async (name: string, file: string, text: string) => {
    // `-B` resets an existing branch to `main`. A second push of `shop` therefore replaces the
    // first commit instead of following it, which is why the push needs `--force`.
    await git('checkout', '--quiet', '-B', name, 'main');
    const commit = await project.commit(file, text);
    await git('push', '--quiet', '--force', address, name);
    return commit;
  };
  const head = await pushBranch('shop', 'b.txt', 'new');

  const create = 'create --head shop --base main --title Shop --body-file -';
  const { pr_number: number, disposition } = await run(create, 'Opens the shop.');
  expect(disposition).toBe('created');
  // The same head branch doesn't get a second pull request; the existing one is returned.
  expect((await run(create, '')).disposition).toBe('reused');
  expect((await run('list --head shop')).pull_requests).toMatchObject([{ pr_number: number }]);
  await run(`comment ${number} --body-file -`, 'Looks good.');
  // Writes the title with an equals sign, whereas `create` uses a space, so both notations are
  // covered.
  await run(`edit ${number} --title=New --body-file -`, 'Opens it.');
  expect(await run(`view ${number} --comments`)).toMatchObject({
    pull_request: { title: 'New', state: 'open', head_sha: head },
    body: 'Opens it.',
    comments: [{ body: 'Looks good.', author: 'Host', attribution: 'provider_user' }],
  });
  expect((await run(`diff ${number} --name-only`)).files).toMatchObject([{ path: 'b.txt' }]);

  const merge = (which: number, commit: string) =>
    run(`merge ${which} --squash --match-head-commit ${commit}`);
  // Moves the branch after the pull request was opened. Merging with the old `head` must fail, and
  // with `moved` it must succeed.
  const moved = await pushBranch('shop', 'b.txt', 'newer');
  await expect(merge(number, head)).rejects.toMatchObject({ code: 'HEAD_CHANGED' });
  expect(await merge(number, moved)).toMatchObject({ state: 'merged', head_sha: moved });
  expect((await run('list --state merged')).pull_requests).toHaveLength(1);

  // The merge happened on the server, so the local `main` still lacks `b.txt`. This branch adds
  // the file with `mine` while the merged one has `newer`, and the two additions conflict.
  const other = await pushBranch('other', 'b.txt', 'mine');
  // `replace` changes the first match and respects case, so the head becomes `other` while the
  // title stays `Shop`.
  const { pr_number: conflicting } = await run(create.replace('shop', 'other'), '');
  await expect(merge(conflicting, other)).rejects.toMatchObject({
    detail: { reason: 'conflicts' },
  });
});
