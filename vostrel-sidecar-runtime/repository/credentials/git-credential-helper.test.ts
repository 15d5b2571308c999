/*
 * Exercises the credential helper end to end. `askGit` runs real git commands that start the
 * bundled helper program, while `send` skips git and talks to the socket directly, which makes
 * malformed and overlapping requests possible. `beforeAll` builds the program once, into a
 * temporary folder that the tests share. `start` puts a helper around a stubbed supplier and
 * registers it in `helpers`, so that `afterEach` can close it. The clock stands still at 0, so a
 * credential's lifetime in seconds directly decides whether it is cached or fetched again.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdtemp, rm, stat } from 'node:fs/promises';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { runProgram } from '../../../base/node/run-program';
import { RepositoryFailure } from '../repository-failure';
import { buildCredentialHelper } from './credential-helper-fixture';
import type { GitCredential } from './git-credential-cache';
import { gitCredentialHelperEnvironment } from './git-credential-environment';
import {
  createRepositoryGitCredentialHelper,
  type RepositoryGitCredentialHelper,
} from './git-credential-helper';

const URL_OF_IT = 'https://127.0.0.1:8443/01/proj_0123456789ab.git';
const QUESTION = {
  protocol: 'https',
  host: '127.0.0.1:8443',
  path: '01/proj_0123456789ab.git',
  operation: 'get',
};

let folder: string;
let helperProgramPath: string;
const now = 0;
const helpers: RepositoryGitCredentialHelper[] = [];

beforeAll(async () => {
  // The apostrophe in the folder name ends up in the program's path, so the tests that run git
  // also show that the helper command is quoted correctly for the shell.
  folder = await mkdtemp(join(tmpdir(), "helper's-"));
  helperProgramPath = await buildCredentialHelper(folder);
});
// `splice(0)` empties the list while returning its content, so a helper isn't closed again after
// later tests.
afterEach(() => Promise.all(helpers.splice(0).map(({ close }) => close())));
afterAll(() => rm(folder, { recursive: true }));

const credentialFor = (seconds: number, password = 'secret'): GitCredential => ({
  username: 'x-access-token',
  password,
  expiresAtMonotonic: now + seconds * 1000,
});

async function start(
  credential: () => Promise<GitCredential> = async () => credentialFor(3600),
  change: { canonicalUrl?: string; provider?: string } = {},
): Promise<RepositoryGitCredentialHelper> {
  const options = { canonicalUrl: URL_OF_IT, provider: 'vostrel', now: () => now, ...change };
  const helper = await createRepositoryGitCredentialHelper({
    ...options,
    helperProgramPath,
    credential,
  });
  helpers.push(helper);
  return helper;
}

/**
 * Ending the socket marks the end of the question, since the server answers only after that. A
 * connection that closes without valid JSON gives "no answer" instead of a rejection.
 */
function send(socketPath: string, question: string | object): Promise<unknown> {
  const socket = createConnection(socketPath);
  socket.end(typeof question === 'string' ? question : JSON.stringify(question));
  return json(socket).catch(() => 'no answer');
}

/**
 * Git runs the helper with `get` for `fill` and with `erase` for `reject`. The empty line at the
 * end finishes the description of the credential, and `reject` also states the password that
 * failed.
 */
const askGit = (helper: RepositoryGitCredentialHelper, command: string, url = URL_OF_IT) =>
  runProgram('git', ['credential', command], {
    cwd: folder,
    env: gitCredentialHelperEnvironment(helper, [URL_OF_IT]),
    input: `url=${url}\nusername=x-access-token\n${command === 'fill' ? '' : 'password=secret\n'}\n`,
  });

it('the credential helper gives git a new credential after a rejection, and none for other repositories', async () => {
  const supply = vi.fn(async () => credentialFor(3600));
  const helper = await start(supply);
  expect((await askGit(helper, 'fill')).stdout.toString()).toContain('password=secret\n');
  await askGit(helper, 'fill');
  // The second `fill` starts a new helper process, but the cache lives on this side of the socket,
  // so 3600 seconds of validity cover both.
  expect(supply).toHaveBeenCalledTimes(1);

  // The helper is configured for the canonical URL only. Git finds none for this address, and
  // because prompts are disabled too, the command fails instead of waiting for input.
  const other = await askGit(helper, 'fill', URL_OF_IT.replace('.git', '-b.git'));
  expect(other.code).not.toBe(0);
  expect(other.stdout.toString()).not.toContain('secret');

  // Simulates that the git host has rejected the credential.
  await askGit(helper, 'reject');
  await askGit(helper, 'fill');
  expect(supply).toHaveBeenCalledTimes(2);
});

it('the credential helper creates a socket that only this user can access, and deletes it when closed', async () => {
  const { close, socketPath } = await start();
  expect((await stat(socketPath)).mode & 0o777).toBe(0o600);
  expect((await stat(dirname(socketPath))).mode & 0o777).toBe(0o700);
  await close();
  // Closing twice must work, because `afterEach` closes this helper once more.
  await close();
  expect(existsSync(dirname(socketPath))).toBe(false);
});

// The row without an operation relies on `JSON.stringify` dropping undefined properties, so only
// three names arrive. Text that is no JSON fails in the parser with an ordinary error, which is
// reported as `SERVICE_UNAVAILABLE`.
it.each<[string, string | object, string]>([
  ['what is no JSON', 'get', 'SERVICE_UNAVAILABLE'],
  ['a list', [], 'INVALID_ARGUMENT'],
  ['a fifth member', { ...QUESTION, username: 'me' }, 'INVALID_ARGUMENT'],
  ['no operation', { ...QUESTION, operation: undefined }, 'INVALID_ARGUMENT'],
  ['storing', { ...QUESTION, operation: 'store' }, 'INVALID_ARGUMENT'],
  ['another protocol', { ...QUESTION, protocol: 'http' }, 'ACCESS_DENIED'],
  ['another host', { ...QUESTION, host: '127.0.0.1' }, 'ACCESS_DENIED'],
  ['another repository', { ...QUESTION, path: '01/proj_0123456789ac.git' }, 'ACCESS_DENIED'],
])('the credential socket returns an error for %s', async (_name, question, error) => {
  const { socketPath } = await start();
  expect(await send(socketPath, question)).toEqual({ error });
});

it('the credential socket closes a connection with a request that is too long, and still serves others', async () => {
  const { socketPath } = await start();
  // One byte above the limit of 8192, so the server destroys the connection without an answer. The
  // next question also shows that the path is accepted without ".git".
  expect(await send(socketPath, 'x'.repeat(8193))).toBe('no answer');
  const bare = { ...QUESTION, path: '01/proj_0123456789ab' };
  expect(await send(socketPath, bare)).toMatchObject({ password: 'secret' });
});

describe('a git credential', () => {
  it('is discarded if git reports the previous credential as invalid while the new credential is still being requested', async () => {
    // Each call of the supplier replaces `deliver`, so the test has to wait for the second call
    // before it delivers the new credential. Otherwise it would resolve the first promise again.
    let deliver = (_credential: GitCredential) => {};
    const supply = vi.fn(() => new Promise<GitCredential>((resolve) => (deliver = resolve)));
    const { socketPath } = await start(supply);
    const waiting = send(socketPath, QUESTION);
    await vi.waitFor(() => expect(supply).toHaveBeenCalled());
    expect(await send(socketPath, { ...QUESTION, operation: 'erase' })).toEqual({ erased: true });
    deliver(credentialFor(3600, 'old'));
    // The erasure raised the cache's `clearCount` from 0 to 1 while this read was waiting, so the
    // old credential is refused although it arrived intact.
    expect(await waiting).toEqual({ error: 'EXECUTION_UNAVAILABLE' });

    const next = send(socketPath, QUESTION);
    await vi.waitFor(() => expect(supply).toHaveBeenCalledTimes(2));
    deliver(credentialFor(3600, 'new'));
    expect(await next).toMatchObject({ password: 'new' });
  });

  it('is fetched only once for up to four concurrent requests, and further ones are refused', async () => {
    let deliver = (_credential: GitCredential) => {};
    const supply = vi.fn(() => new Promise<GitCredential>((resolve) => (deliver = resolve)));
    const { socketPath } = await start(supply);
    const waiting = [1, 2, 3, 4].map(() => send(socketPath, QUESTION));
    // The supplier's promise is still pending, so the four connections keep their places and a
    // fifth is turned away. Their reads share one flight, hence the single call of the supplier.
    await vi.waitFor(async () => {
      expect(await send(socketPath, QUESTION)).toEqual({ error: 'RATE_LIMITED' });
    });
    deliver(credentialFor(3600));
    for (const answer of await Promise.all(waiting)) expect(answer).toHaveProperty('password');
    expect(supply).toHaveBeenCalledTimes(1);
  });

  it('is renewed before it expires, and rejected if git could not use it', async () => {
    // 20 seconds are less than the 30 seconds before expiry at which the cache renews, so both
    // questions reach the supplier. The credential is still handed out, because it is valid for
    // more than one second.
    const supply = vi.fn(async () => credentialFor(20));
    const { socketPath } = await start(supply);
    await send(socketPath, QUESTION);
    expect(await send(socketPath, QUESTION)).toMatchObject({ password: 'secret' });
    expect(supply).toHaveBeenCalledTimes(2);
    // These fail for different reasons: 1000 ms isn't more than the least validity of 1000 ms, a
    // line break would begin another field, and a password can't be empty.
    for (const useless of [credentialFor(1), credentialFor(60, 'a\nb'), credentialFor(60, '')]) {
      supply.mockResolvedValue(useless);
      expect(await send(socketPath, QUESTION)).toEqual({ error: 'AUTHENTICATION_REQUIRED' });
    }
    supply.mockRejectedValue(new RepositoryFailure('CONNECTION_REQUIRED', 'Connect it.'));
    expect(await send(socketPath, QUESTION)).toEqual({ error: 'CONNECTION_REQUIRED' });
  });
});

// Other hosts than GitHub need at least two path segments, and GitHub needs exactly two. The last
// row would therefore have an acceptable path with the provider "vostrel".
it.each([
  ['http://127.0.0.1/01/a.git', 'vostrel'],
  ['https://me@127.0.0.1/01/a.git', 'vostrel'],
  ['https://127.0.0.1/a.git', 'vostrel'],
  ['https://127.0.0.1/01/a.git?b', 'vostrel'],
  ['https://127.0.0.1/01/a', 'vostrel'],
  ['https://elsewhere.test/a/b.git', 'github'],
  ['https://github.com/a/b/c.git', 'github'],
])(
  'createRepositoryGitCredentialHelper throws an error for the unsupported repository URL %s',
  async (canonicalUrl, provider) => {
    await expect(start(undefined, { canonicalUrl, provider })).rejects.toThrow('unsupported');
  },
);

it('createRepositoryGitCredentialHelper refuses a program that other users can change', async () => {
  // 0o775 lets the group write, which is enough for a refusal. The mode is put back afterwards
  // because the program is built only once for all tests.
  await chmod(helperProgramPath, 0o775);
  await expect(start()).rejects.toThrow('helper is unavailable');
  await chmod(helperProgramPath, 0o755);
});

it('gitCredentialHelperEnvironment supports all forms of the repository URL, and refuses other URLs', () => {
  const helper = { canonicalUrl: 'https://github.com/a/b.git', helperCommand: '!exec x' };
  const spellings = [
    'https://github.com/a/b',
    'git@github.com:a/b.git',
    'ssh://git@github.com/a/b.git',
  ];
  const bind = (...more: string[]) =>
    gitCredentialHelperEnvironment(helper, [helper.canonicalUrl, ...spellings, ...more]);
  // Seven settings apply to every repository. The HTTPS form without ".git" adds two, and the two
  // SSH forms add one each, which makes 11.
  expect(bind().GIT_CONFIG_COUNT).toBe('11');
  expect(() => bind('git@elsewhere.test:a/b.git')).toThrow('does not match');
  expect(() => gitCredentialHelperEnvironment(helper, [])).toThrow('Verified Git');
});
