/*
 * Runs the transport against a small Node script that is installed where the packaged `gh` is
 * expected, so that real processes, files and a real git repository take part. Each test gets a
 * fresh folder, which is the resource root and also contains the workspace, and which is deleted
 * afterwards. The tests follow an invocation from its checks through the environment and the
 * output limits to the stopping of the process. The response parser and the sweep of old temporary
 * folders are tested on their own. The script answers `api` itself, so GitHub is not contacted.
 */
import {
  access,
  appendFile,
  mkdir,
  mkdtemp,
  readFile,
  realpath,
  rm,
  utimes,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { runGit } from '../../../base/node/git/run-git-fixture';
import { eventually } from '../../../tests/eventually';
import { isAlive } from '../../../tests/find-processes';
import { parseGitHubCliResponse } from './api-response';
import { checkGitHubInvocation } from './command-line';
import { installPackagedGh } from './packaged-program-fixture';
import {
  createGitHubCliTransport,
  type GitHubCliInvocation,
  type GitHubCliTransport,
  sweepExpiredGitHubCliContexts,
} from './transport';

/**
 * The prefix `ghu_` matches the token pattern of the transport. The token `ghp_classic`, in a
 * table below, does not.
 */
const TOKEN = 'ghu_ofTheUser';
/** Stands in for `gh`. Its first argument selects what it does. */
const PROGRAM = `#!${process.execPath}
const [word, size] = process.argv.slice(2);
const { env, stdout } = process;
if (word === 'print') stdout.write('x'.repeat(Number(size)) + env.GH_TOKEN);
if (word === 'api') stdout.write('HTTP/2.0 200 OK\\n\\n' + 'x'.repeat(900_000));
if (word === 'env') stdout.write(JSON.stringify(env));
if (word === 'wait') {
  require('node:fs').writeFileSync(size, String(process.pid));
  setInterval(() => {}, 1000);
}
`;

let folder: string;
let executablePath: string;
let workspace: string;
let transport: GitHubCliTransport;
/**
 * `more` is spread last, so a test can replace the token or add a signal or standard input.
 */
const run = (argv: string[], more: Partial<GitHubCliInvocation> = {}) =>
  transport.run({ argv, token: TOKEN, repository: 'ada/shop', workspace, ...more });

beforeEach(async () => {
  // On macOS, the temporary folder lies behind a symbolic link. Resolving it here makes every path
  // built from `folder` a real path, like those that the transport works with.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'gh-')));
  executablePath = await installPackagedGh(folder, PROGRAM);
  workspace = join(folder, 'shop');
  await mkdir(workspace);
  // The test of saved output asks git for its status, which needs a real repository.
  await runGit(['init', '--quiet'], workspace);
  transport = createGitHubCliTransport({ resourceRoot: folder, executablePath });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it('gh receives the given token, but none of the user’s own environment variables', async () => {
  vi.stubEnv('GH_PAGER', 'less');
  vi.stubEnv('SECRET', 'mine');
  const { stdout, exit_code } = await run(['env']);
  // Restored before the expectations, so that a failing one doesn't leave the variables set for
  // later tests.
  vi.unstubAllEnvs();
  const env = JSON.parse(stdout);
  expect(exit_code).toBe(0);
  // The script prints the environment that it really received. The token was therefore present,
  // and was replaced only in the returned output.
  expect(env).toMatchObject({ GH_TOKEN: '[REDACTED]', GH_REPO: 'ada/shop', GH_PAGER: '' });
  expect(env).not.toHaveProperty('SECRET');
  // `HOME` was the temporary folder of this invocation, which is deleted when the program has
  // ended.
  await expect(access(env.HOME)).rejects.toThrow();
});

it('long output of gh is saved to a file that git ignores, and that does not contain the token', async () => {
  // The script prints 70,000 characters and the token. With the token replaced by `[REDACTED]`,
  // that is 70,010 bytes, more than the 65,536 that are returned inline.
  const { stdout, persisted_output_path: path = '', ...result } = await run(['print', '70000']);
  expect(result).toMatchObject({ exit_code: 0, invocation_status: 'completed' });
  expect(stdout).toHaveLength(24_000);
  const saved: Record<'stdout' | 'stderr', string[]> = JSON.parse(await readFile(path, 'utf8'));
  expect(saved.stdout.join('')).toBe(`${'x'.repeat(70_000)}[REDACTED]`);
  // The `.gitignore` in the output folder contains `*`, which covers the saved file and also the
  // `.gitignore` itself, so git reports nothing.
  expect(await runGit(['status', '--porcelain'], workspace)).toBe('');
});

it('a request through the GitHub CLI fails if the response is too long, without leaving a file behind', async () => {
  const signal = new AbortController().signal;
  const request = { method: 'GET', headers: { Authorization: `Bearer ${TOKEN}` }, signal };
  // The script's answer has 900,017 bytes with its status line. That is below the limit at which
  // the program is stopped, but above the 802,816 bytes allowed for a response.
  const response = transport.fetch('https://api.github.com/repos/ada/shop/pulls', request);
  await expect(response).rejects.toThrow('Incomplete GitHub product response');
  // Requests use the resource root as their workspace, so a saved file would appear here.
  await expect(access(join(folder, '.vostrel_tmp'))).rejects.toThrow();
});

it('gh is stopped if it prints too much, and the beginning of its output is returned', async () => {
  // 12 MiB exceeds the limit of 10 MiB, so the process ends without an exit code. The script
  // prints the token last, which is why the beginning contains nothing but `x`.
  const result = await run(['print', String(12 * 1024 * 1024)]);
  expect(result).toMatchObject({ exit_code: null, invocation_status: 'unknown' });
  expect(result.stdout).toMatch(/^x+$/);
});

it('gh is stopped when the signal is aborted', async () => {
  const stop = new AbortController();
  const file = join(folder, 'pid');
  const running = run(['wait', file], { signal: stop.signal });
  // The script writes its process ID once it is running, so the abort below has a process to stop.
  // A file that is still empty gives 0 and doesn't count.
  const pid = await eventually(async () => {
    const found = Number(await readFile(file, 'utf8'));
    expect(found).toBeGreaterThan(0);
    return found;
  });
  stop.abort();
  expect(await running).toMatchObject({ invocation_status: 'unknown' });
  expect(isAlive(pid)).toBe(false);
});

it('gh is not started if its file was changed or is missing, and the error says what to do', async () => {
  // This successful run stores the identity of the verified file. The appended line then changes
  // size and times, so the hash has to be computed again and no longer matches.
  await run(['env']);
  await appendFile(executablePath, '\n');
  const refusal = { code: 'EXECUTION_UNAVAILABLE', detail: { outcome: 'not_started' } };
  await expect(run(['env'])).rejects.toMatchObject(refusal);
  await rm(executablePath);
  await expect(run(['env'])).rejects.toMatchObject({
    ...refusal,
    message: 'Install GitHub CLI (gh), then restart Vostrel.',
  });
});

// `-R` is refused because an option comes before the command, even though `pr list` itself would
// be allowed. The standard input is one byte above the limit of 65,536.
it.each<[string, string[], Partial<GitHubCliInvocation>]>([
  ['ACCESS_DENIED', ['auth', 'token'], {}],
  ['ACCESS_DENIED', ['-R', 'eve/shop', 'pr', 'list'], {}],
  ['ACCESS_DENIED', ['api', '--hostname', 'example.com', 'user'], {}],
  ['ACCESS_DENIED', ['api', '--hostname=example.com', 'user'], {}],
  ['INVALID_ARGUMENT', ['pr', 'a\0b'], {}],
  ['INVALID_ARGUMENT', ['env'], { stdin: 'x'.repeat(65_537) }],
  ['CONNECTION_REQUIRED', ['env'], { token: 'ghp_classic' }],
])(
  'run throws the error %s for the arguments %j before the program is started',
  async (code, argv, more) => {
    const detail = { outcome: 'not_started' };
    await expect(run(argv, more)).rejects.toMatchObject({ code, detail });
  },
);

it('checkGitHubInvocation allows agents to run “gh --version” and “gh api --hostname=github.com”', () => {
  expect(() => checkGitHubInvocation(['--version'])).not.toThrow();
  // Naming the host is allowed as long as it equals the host of the connection.
  expect(() => checkGitHubInvocation(['api', '--hostname=github.com', 'user'])).not.toThrow();
});

// Each row breaks a different condition: the host only begins like the API's address, the path is
// not among the permitted ones, `{owner}` is a placeholder that `gh api` would fill in, and the
// method is not in the list.
it.each([
  ['https://api.github.com.example/user', 'GET'],
  ['https://api.github.com/users/ada', 'GET'],
  ['https://api.github.com/repos/ada/shop/{owner}', 'GET'],
  ['https://api.github.com/repos/ada/shop', 'DELETE'],
])(
  'requests to GitHub through gh are refused for the URL %s with the method %s',
  async (url, method) => {
    const headers = { Authorization: `Bearer ${TOKEN}` };
    const signal = AbortSignal.timeout(60_000);
    const refusal = { code: 'EXECUTION_UNAVAILABLE' };
    await expect(transport.fetch(url, { method, headers, signal })).rejects.toMatchObject(refusal);
  },
);

describe('parseGitHubCliResponse', () => {
  // The body begins after the first empty line, so the later one in the first row belongs to it.
  // Exit code 1 is accepted together with status 404, because `gh` also fails when GitHub answers
  // with an error.
  it.each<[string, number | null, number, string]>([
    ['HTTP/2.0 200 OK\r\nRetry-After: 5\r\nSet-Cookie: a\r\n\r\n{}\n\n1', 0, 200, '{}\n\n1'],
    ['HTTP/1.1 404 Not Found\n\n{}', 1, 404, '{}'],
    ['HTTP/2 204 No Content\r\n\r\n', 0, 204, ''],
  ])('returns the response in %j', async (text, exitCode, status, body) => {
    const response = parseGitHubCliResponse(text, exitCode);
    expect([response.status, await response.text()]).toEqual([status, body]);
    expect(response.headers.get('set-cookie')).toBeNull();
  });

  // In order: there is no status line, the exit code contradicts the status 200, the process ended
  // without an exit code, and no empty line ends the headers.
  it.each<[string, number | null]>([
    ['no answer', 0],
    ['HTTP/1.1 200 OK\n\n{}', 1],
    ['HTTP/1.1 404 Not Found\n\n{}', null],
    ['HTTP/1.1 200 OK\nA: b', 0],
  ])('throws an error for the incomplete output %j with the exit code %j', (text, exitCode) => {
    expect(() => parseGitHubCliResponse(text, exitCode)).toThrow(/response/);
  });
});

it('sweepExpiredGitHubCliContexts deletes only expired temporary folders that were created for the GitHub CLI', async () => {
  const made = async (name: string, mode: number, isOld: boolean) => {
    const path = join(folder, name);
    await mkdir(path, { mode });
    // 700,000 ms is beyond the age of 600,000 ms at which a folder counts as left behind.
    const time = new Date(Date.now() - (isOld ? 700_000 : 0));
    await utimes(path, time, time);
    return path;
  };
  const old = await made('vostrel-repository-gh-a', 0o700, true);
  // Each of these misses one condition: the first is too new, the second is open to the group, and
  // the third has another name.
  const others = [
    await made('vostrel-repository-gh-b', 0o700, false),
    await made('vostrel-repository-gh-c', 0o750, true),
    await made('other', 0o700, true),
  ];
  await sweepExpiredGitHubCliContexts(folder);
  await expect(access(old)).rejects.toThrow();
  await Promise.all(others.map((path) => access(path)));
});
