/*
 * Runs an agent's repository tool calls against a test cloud service and a Git host with a real
 * checkout. The set-up creates one project, conversation and `ActorRepositoryHost` that the tests
 * share, so branches and pull requests from one test still exist in the next. Before a test, a new
 * command starts a turn, and `identity` records which runtime and command the tool calls claim to
 * come from. `call` sends a payload with this identity through the host, and `run` adds the check
 * for success. The host reads `accessToken` and `root` through functions, so a test can change the
 * account or folder without building another host.
 */
import { createHash, randomUUID } from 'node:crypto';
import { copyFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { ActorRepositoryHost } from 'vostrel-sidecar-runtime/repository/actor-repository-host';
import type { RepositoryInvocationResult } from 'vostrel-sidecar-runtime/repository/command-line-result';
import { buildCredentialHelper } from 'vostrel-sidecar-runtime/repository/credentials/credential-helper-fixture';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/gh/transport';
import {
  executeRepositoryTool,
  type RepositoryToolPayload,
} from 'vostrel-sidecar-runtime/repository/repository-tool';
import { runProgram } from '../../../../../base/node/run-program';
import {
  createHostedTestProject,
  type HostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import { connectSimulatedAgentRuntime } from '../../../../../local/cloud/test-clients';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import { configureManagedRemote } from '../publishing/managed-remote';

/**
 * The simulated runtime is connected with the SHA-256 digest of this text, while the host presents
 * the text itself. Both must come from the same value to match.
 */
const PROOF = 'proof';
const RUNTIME = 'runtime-of-laptop';

let service: TestService;
let owner: TestCaller;
let runtime: Awaited<ReturnType<typeof connectSimulatedAgentRuntime>>;
let project: HostedProject;
let conversationId: string;
let host: ActorRepositoryHost;
let root: string;
let commandId: string;
/** The agent runtime and command that are making this tool call. */
let identity: Record<string, unknown>;
let accessToken: string;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  const digest = createHash('sha256').update(PROOF).digest('hex');
  runtime = await connectSimulatedAgentRuntime(service.address, owner.token, RUNTIME, [], digest);
  project = await createHostedTestProject(owner, 'shop');
  await project.mint();
  // The conversation is created with the checkout binding of the device `laptop`, so the ID must
  // be read first, with that device's header.
  const { checkout_binding_id } = await owner.json<{ checkout_binding_id: string }>(
    'GET',
    `/projects/${project.id}`,
    undefined,
    { 'X-Vostrel-Device-Id': 'laptop' },
  );
  const chat = { project_id: project.id, checkout_binding_id };
  conversationId = (await owner.json<{ id: string }>('POST', '/chat/conversations', chat)).id;

  // The address contains the characters at positions 5 and 6 of the project ID as a folder: an ID
  // that starts with `abcde12` gives `/12/`.
  await configureManagedRemote(project.work, {
    remoteUrl: `${project.origin}/${project.id.slice(5, 7)}/${project.id}.git`,
    credentialHelper: '',
    certificate: join(project.folder, 'certificate.pem'),
  });
  // `main` needs a commit on the Git host, because the tests start their branches from it and use
  // it as the base of pull requests.
  await project.commit('a.txt', 'first');
  await project.git('push', '--quiet', project.address(await project.mint()), 'main');
  const helperProgramPath = await buildCredentialHelper(project.folder);
  host = new ActorRepositoryHost({
    apiBaseUrl: service.address,
    getAccessToken: async () => accessToken,
    // Generation and epoch must equal those in `identity`. A test changes the epoch there to get a
    // mismatch.
    getRuntimeProof: async () => ({
      proof: PROOF,
      runtimeId: RUNTIME,
      runtimeGeneration: 1,
      processEpoch: 'now',
    }),
    getRoot: async () => root,
    helperProgramPath,
    githubTransport: createGitHubCliTransport({ resourceRoot: '/', executablePath: '/gh' }),
    certificateOf: async () => project.certificate,
  });
});
// The service closes last, because the runtime and the project were created through it.
afterAll(async () => {
  await host.dispose();
  runtime.close();
  await project.remove();
  await service.close();
});

beforeEach(async () => {
  accessToken = owner.token;
  root = project.work;
  commandId = randomUUID();
  const command = { command_id: commandId, kind: 'send', content: 'Go on' };
  const path = `/agents/conversation-actors/${conversationId}/commands`;
  await owner.json('POST', path, { command });
  // The message ID isn't known before the runtime receives the turn, so `identity` can only be
  // built after this event.
  const { assistant_message_id } = await runtime.next('turn.start');
  identity = {
    origin_runtime_id: RUNTIME,
    runtime_generation: 1,
    process_epoch: 'now',
    command_id: commandId,
    assistant_message_id,
  };
  // Vitest runs the returned function after the test. Waiting for `turn.stored` keeps the next
  // test from posting its command while this turn is still being completed.
  return async () => {
    runtime.report(conversationId, commandId, 1, 'completed');
    await runtime.next('turn.stored');
  };
});

/**
 * Uses a new tool call ID unless the caller passes one. Passing the same ID twice simulates a
 * repeated delivery of one request.
 */
async function call(
  payload: RepositoryToolPayload,
  toolCallId: string = randomUUID(),
): Promise<RepositoryInvocationResult> {
  const { outcome } = await executeRepositoryTool(host, {
    root,
    conversationId,
    toolCallId,
    signal: new AbortController().signal,
    // The identity comes from the payload instead, where `call` merges it in.
    resolveIdentity: async () => null,
    payload: { ...identity, ...payload },
  });
  if (outcome?.$case !== 'repository') throw new Error('The tool did not answer.');
  return JSON.parse(outcome.repository.content);
}

/**
 * Splits at single spaces, so no argument may contain one: `list --head shop` becomes `pr`,
 * `list`, `--head`, `shop`. An empty `stdin` is still sent, and only `undefined` leaves it out.
 */
const lineOf = (line: string, stdin?: string) => ({
  args: {
    provider: 'managed',
    argv: ['pr', ...line.split(' ')],
    ...(stdin !== undefined && { stdin }),
  },
});

/**
 * Compares exit code and error text together, so that a failing test also shows the error text.
 */
async function run(line: string, stdin?: string) {
  const { exit_code, stderr, stdout } = await call(lineOf(line, stdin));
  expect([exit_code, stderr]).toEqual([0, '']);
  return JSON.parse(stdout).data;
}

/**
 * `-B` restarts the branch from the local `main`, so a second call for the same name replaces the
 * earlier commit instead of adding to it. The push therefore needs `--force`. The checkout stays
 * on this branch afterwards.
 */
async function pushBranch(name: string, file: string, text: string): Promise<string> {
  await project.git('checkout', '--quiet', '-B', name, 'main');
  const commit = await project.commit(file, text);
  const address = project.address(await project.mint());
  await project.git('push', '--quiet', '--force', address, name);
  return commit;
}

/**
 * `--body-file -` reads the description from `stdin`, so callers pass a text, or `''` for none.
 */
const create = (head: string) => `create --head ${head} --base main --title Shop --body-file -`;

it('an agent can create, list, read, edit and merge pull requests', async () => {
  const head = await pushBranch('shop', 'b.txt', 'new');
  const { pr_number: number, disposition } = await run(create('shop'), 'Opens the shop.');
  expect(disposition).toBe('created');
  expect((await run(create('shop'), '')).disposition).toBe('reused');
  expect((await run('list --head shop')).pull_requests).toMatchObject([{ pr_number: number }]);
  await run(`comment ${number} --body-file -`, 'Looks good.');
  await run(`edit ${number} --title=New --body-file -`, 'Opens it.');
  expect(await run(`view ${number} --comments`)).toMatchObject({
    pull_request: { title: 'New', state: 'open', head_sha: head },
    body: 'Opens it.',
    comments: [{ body: 'Looks good.', author: 'Host', attribution: 'provider_user' }],
  });
  expect((await run(`diff ${number} --name-only`)).files).toMatchObject([{ path: 'b.txt' }]);

  const unknown = await call(lineOf(create('nowhere'), ''));
  expect(unknown.stderr).toContain('no branch "nowhere". Push it first.');

  // Uses `call` instead of `run`, because some of these merges are expected to fail.
  const merge = (which: number, commit: string) =>
    call(lineOf(`merge ${which} --squash --match-head-commit ${commit}`));
  // Replaces the branch's commit, so `head` is no longer its tip and a merge pinned to `head` must
  // not start.
  const moved = await pushBranch('shop', 'b.txt', 'newer');
  const notStarted = { exit_code: null, invocation_status: 'not_started' };
  expect(await merge(number, head)).toMatchObject({
    ...notStarted,
    stderr: 'The managed PR head changed.',
  });
  expect(await merge(number, moved)).toMatchObject({ exit_code: 0 });
  expect((await run('list --state merged')).pull_requests).toHaveLength(1);

  // The local `main` doesn't have the squashed merge, so this branch adds `b.txt` with `mine`
  // while the remote `main` already has it with `newer`. That causes the conflict.
  const other = await pushBranch('other', 'b.txt', 'mine');
  const { pr_number: conflicting } = await run(create('other'), '');
  expect(await merge(conflicting, other)).toMatchObject({
    ...notStarted,
    stderr: expect.stringContaining('conflicts'),
  });
});

it("an agent's repository command runs only once, even if the request arrives several times", async () => {
  await pushBranch('twice', 'c.txt', 'twice');
  const deliver = (line: string) => call(lineOf(line, ''), 'twice');
  // If the second delivery ran the command again, it would answer `reused`, as in the test above.
  // Equal results show that it got the first one's answer.
  const [one, two] = await Promise.all([deliver(create('twice')), deliver(create('twice'))]);
  expect(one.stdout).toContain('"created"');
  expect(two).toEqual(one);
  await expect(deliver('list')).rejects.toThrow('The tool call arguments changed.');
  expect(await call({ git_release: true })).toMatchObject({ stdout: '{}', exit_code: 0 });
  // After the release, the same ID runs the command anew, which now finds the existing pull
  // request.
  expect((await deliver(create('twice'))).stdout).toContain('"reused"');
  // Isn't awaited yet, so that the release arrives while this call may still be running.
  const late = call(lineOf('list'), 'late');
  await call({ git_release: true });
  await late;
  // Other arguments under the same ID would be rejected if the result of the late call were still
  // remembered.
  expect(await call(lineOf('list --state all'), 'late')).toMatchObject({ exit_code: 0 });
});

it('git commands of an agent can push until the agent has finished', async () => {
  const { environment } = JSON.parse((await call({ git_environment: true })).stdout);
  // Git gets only `PATH` and the variables from the tool, so other variables of the test process
  // can't affect the push.
  const push = () =>
    runProgram('git', ['push', '--quiet', 'origin', 'main:by-git'], {
      cwd: project.work,
      env: { PATH: process.env.PATH, ...environment },
    });
  expect(await push()).toMatchObject({ code: 0 });
  await call({ git_release: true });
  expect(await push()).toMatchObject({ code: 128, stderr: expect.stringContaining('turn') });
});

// Each change runs after `beforeEach` has started a valid turn, so it is the only difference from
// a call that succeeds. `beforeEach` builds `identity` and sets `accessToken` again, so no change
// reaches the next case.
it.each<[string, () => unknown, string]>([
  [
    'an earlier process of the agent runtime',
    () => Object.assign(identity, { process_epoch: 'before' }),
    'The trusted runtime credential is unavailable.',
  ],
  [
    'a command that nobody works on',
    () => Object.assign(identity, { command_id: 'other' }),
    'Repository authority is no longer available.',
  ],
  [
    'another account',
    async () => {
      accessToken = (await service.signIn('collaborator')).token;
    },
    'Repository authority is no longer available.',
  ],
])('repository commands are refused for %s', async (_name, change, stderr) => {
  await change();
  expect(await call(lineOf('list'))).toMatchObject({ stderr, invocation_status: 'not_started' });
});

it("an agent's repository commands are refused if the checkout's push URL or .git file was manipulated", async () => {
  const refusal = async () => (await call(lineOf('list'))).stderr;
  await project.git('remote', 'set-url', '--add', '--push', 'origin', 'https://example.com/a.git');
  expect(await refusal()).toContain('Git destination differs');
  // Removes the added push URL, so that the next refusal can only come from the `.git` file.
  await project.git('config', '--unset-all', 'remote.origin.pushurl');

  const linked = join(project.folder, 'linked');
  const claimed = join(project.folder, 'claimed');
  await project.git('worktree', 'add', '--quiet', '--detach', linked);
  await mkdir(claimed);
  // In a linked worktree, `.git is a file that names its Git directory. The copy names the same
  // directory, but that directory still records `linked` as its checkout, not `claimed`.
  await copyFile(join(linked, '.git'), join(claimed, '.git'));
  root = claimed;
  expect(await refusal()).toBe('Git directory does not belong to this checkout.');
});
