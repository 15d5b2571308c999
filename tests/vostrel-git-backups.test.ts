import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, readFile, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  ensureStarterBaseline,
  prepareStarterBaseline,
} from '../app/features/project-source/main/starters/starter-baseline';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { TestCloud } from './application-fixture';
import { type Backups, startBackups } from './vostrel-git-fixture';

const scripts = join(import.meta.dirname, '../dist/release');
const run = promisify(execFile);

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await TestCloud.start();
});
afterAll(() => cloud.stop());

let home: string;
let project: string;
let projectId: string;
let backups: Backups;

/** Runs git like the user would in a terminal. */
const git = async (...args: string[]) => {
  const env = { ...process.env, GIT_TERMINAL_PROMPT: '0' };
  return (await run('git', args, { cwd: project, env })).stdout.trim();
};
const backUp = (chats = {}) => backups.backUp(projectId, project, chats);
const begin = async () => {
  backups = await startBackups(cloud.address, home, scripts);
};

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'vostrel-git-')));
  project = join(home, 'shop');
  await mkdir(project);
  await begin();
  onTestFinished(async () => {
    await backups.broker.stop();
    vi.unstubAllEnvs();
    await removeFolderWithRetries(home);
  });
  projectId = await backups.newProject(project);
  await prepareStarterBaseline(project);
  await ensureStarterBaseline(project);
  await writeFile(join(project, 'a.txt'), 'one');
});

it('backups on Vostrel Git contain all states of a project without its secret files, and can be fetched', async () => {
  await writeFile(join(project, '.env'), 'PASSWORD=1');
  expect(await backUp()).toMatchObject({ kind: 'backed-up', excluded: 1 });
  await writeFile(join(project, 'a.txt'), 'two');
  expect(await backUp()).toMatchObject({ kind: 'backed-up', excluded: 1 });

  await git('fetch', 'origin', '+refs/*:refs/all/*');
  expect(await git('show', 'refs/all/vostrel/checkpoints:a.txt')).toBe('two');
  expect(await git('show', 'refs/all/vostrel/checkpoints^:a.txt')).toBe('one');
  expect(await git('show', 'origin/main:a.txt')).toBe('one');
  const names = await git('log', '--all', '--name-only', '--format=');
  expect(names).toContain('a.txt');
  expect(names).not.toContain('.env');
});

it('backups work even if a proxy and custom certificates are configured for git', async () => {
  const own = join(home, 'own.pem');
  await writeFile(own, 'Certificates of a company');
  vi.stubEnv('https_proxy', 'http://127.0.0.1:9');
  vi.stubEnv('GIT_SSL_CAINFO', own);
  await backups.broker.stop();
  await begin();
  expect(await backUp()).toMatchObject({ kind: 'backed-up' });
  await git('fetch', 'origin');
});

it('backups continue the existing history after this computer has lost its backup data', async () => {
  const chat = join(home, 'chat');
  await git('worktree', 'add', '--quiet', '-b', 'chat', chat);
  await writeFile(join(chat, 'a.txt'), 'work of the chat');
  const before = Math.floor(Date.now() / 1000) * 1000;
  expect(await backUp({ chat })).toMatchObject({ kind: 'backed-up' });
  const savedAt = (await backups.savedChats(projectId)).get('chat');
  expect(savedAt).toBeGreaterThanOrEqual(before);
  await backups.broker.stop();
  await removeFolderWithRetries(join(home, '.vostrel'));
  await begin();
  await writeFile(join(project, 'a.txt'), 'two');
  await writeFile(join(chat, 'a.txt'), 'more of the chat');
  for (const _time of ['first', 'second']) {
    expect(await backUp({ chat })).toMatchObject({ kind: 'backed-up' });
  }
  await git('fetch', 'origin', 'refs/vostrel/chats/chat');
  expect(await git('show', 'FETCH_HEAD:a.txt')).toBe('more of the chat');
  expect(await git('log', '-p', '--format=', 'FETCH_HEAD')).toContain('+work of the chat');
  await git('fetch', 'origin', 'refs/vostrel/checkpoints');
  const all = ['log', '-p', '--format=', '--full-history', 'FETCH_HEAD', '--', 'a.txt'];
  expect(await git(...all)).toContain('+one');
  expect(await git('show', 'FETCH_HEAD:a.txt')).toBe('two');
});

it('credentials for Vostrel Git are only given to git, and only for the project that it works on', async () => {
  await backUp();
  const other = await backups.newProject(join(home, 'other'));
  const url = new URL(await git('remote', 'get-url', 'origin'));
  const strange = url.href.replaceAll(projectId, other).replace(/\/..\//, `/${other.slice(5, 7)}/`);
  await expect(git('ls-remote', strange)).rejects.toThrow('could not read Username');

  const descriptor = await readFile(join(home, "user's data/forge-git/credential-broker"), 'utf8');
  const [, port, nonce] = /port=(\d+)\nnonce=(.+)/.exec(descriptor) ?? [];
  const ask = async (fields: Record<string, string> | string, secret = nonce) => {
    const question = { protocol: 'https', host: url.host, path: url.pathname.slice(1) };
    const answer = await fetch(`http://127.0.0.1:${port}/credential`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${secret}` },
      body: typeof fields === 'string' ? fields : new URLSearchParams({ ...question, ...fields }),
    });
    return answer.status;
  };
  expect(await ask({})).toBe(200);
  expect(await ask({}, 'guessed')).toBe(403);
  expect(await ask({ host: 'example.com' })).toBe(403);
  expect(await ask({ path: `zz/${projectId}.git` })).toBe(403);
  expect(await ask({ protocol: 'http' })).toBe(400);
  expect(await ask({ path: '01/proj_0123456789ab.git' })).toBe(503);
  expect(await ask('x'.repeat(8193))).toBe(413);
});
