import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { mkdtemp, realpath, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { getWorktreesFolder } from './chat-worktree';
import {
  readAndClearRepairNoteForAgent,
  readAndClearRepairNoteForUser,
  repairCheckoutAfterPowerCut,
} from './power-cut-repair';
import { runGit } from './run-git-fixture';

/** For how many seconds the simulated computer has been running. */
const computer = vi.hoisted(() => ({ age: 1_000_000 }));
vi.mock('node:os', async (original) => ({
  ...(await original<typeof import('node:os')>()),
  uptime: () => computer.age,
}));

let home: string;
let project: string;
let chat: string;
const git = (...args: string[]) => runGit(args, chat);
const objects = () => join(project, '.git/objects');

async function commit(name: string): Promise<string> {
  writeFileSync(join(chat, name), name);
  await git('add', '.');
  await git('commit', '-qm', name);
  return git('rev-parse', 'HEAD');
}

const mendInNewProcess = async (folder: string) => {
  vi.resetModules();
  await (await import('./power-cut-repair')).repairCheckoutAfterPowerCut(folder);
};

/** Empties all git objects that aren't in `before`, as a power cut does to files that were written just before it. */
function emptyObjectsSince(before: Set<string>): void {
  const all = readdirSync(objects(), { recursive: true }).map(String);
  for (const name of all.filter((one) => !before.has(one))) {
    if (statSync(join(objects(), name)).isFile()) truncateSync(join(objects(), name));
  }
}
const listObjects = () => new Set(readdirSync(objects(), { recursive: true }).map(String));

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'mend-')));
  project = join(home, 'shop');
  await runGit(['init', '-q', project], home);
  await runGit(['commit', '-q', '--allow-empty', '-m', 'Begin'], project);
  chat = join(getWorktreesFolder(project), 'vostrel-red-cup');
  await runGit(['worktree', 'add', '-q', '-b', 'vostrel/red-cup', chat], project);
  // Makes the repository older than the computer's last start, because newer repositories aren't checked for damage.
  for (const name of ['description', 'worktrees/vostrel-red-cup/commondir']) {
    await utimes(join(project, '.git', name), 1, 1);
  }
});
afterEach(() => removeFolderWithRetries(home));

it("after a power cut, a chat's branch is reset to its last undamaged commit, and its files are kept", async () => {
  const whole = await commit('a.txt');
  const before = listObjects();
  await commit('b.txt');
  emptyObjectsSince(before);
  await expect(git('status')).rejects.toThrow();

  await repairCheckoutAfterPowerCut(chat);
  expect(await git('rev-parse', 'HEAD')).toBe(whole);
  expect(await git('status', '--porcelain')).toBe('?? b.txt');
  expect(readAndClearRepairNoteForUser(chat)).toContain(whole.slice(0, 10));
  expect(await readAndClearRepairNoteForAgent(chat)).toContain(whole.slice(0, 10));
  expect(await readAndClearRepairNoteForAgent(chat)).toBe('');
  await commit('c.txt');
  expect(await git('show', 'HEAD:b.txt')).toBe('b.txt');
  expect(await git('fsck', '--no-dangling', '--no-reflogs')).toBe('');
});

it.each([
  ['is empty', ''],
  ['has only zeros', '\0'.repeat(41)],
])('restores a branch whose file %s', async (_what, text) => {
  const whole = await commit('a.txt');
  writeFileSync(join(project, '.git/refs/heads/vostrel/red-cup'), text);
  await repairCheckoutAfterPowerCut(chat);
  expect(await git('rev-parse', 'HEAD')).toBe(whole);
  expect(await git('status', '--porcelain')).toBe('');
});

it('a repository that uses SHA-256 is repaired after a power cut', async () => {
  project = join(home, 'sha256');
  await runGit(['init', '-q', '--object-format=sha256', project], home);
  await utimes(join(project, '.git/description'), 1, 1);
  await runGit(['commit', '-q', '--allow-empty', '-m', 'Begin'], project);
  chat = join(getWorktreesFolder(project), 'vostrel-blue-cup');
  await runGit(['worktree', 'add', '-q', '-b', 'vostrel/blue-cup', chat], project);
  await utimes(join(project, '.git/worktrees/vostrel-blue-cup/commondir'), 1, 1);
  const whole = await commit('a.txt');
  const before = listObjects();
  await commit('b.txt');
  emptyObjectsSince(before);

  await repairCheckoutAfterPowerCut(chat);
  expect(await git('rev-parse', 'HEAD')).toBe(whole);
  expect(await git('status', '--porcelain')).toBe('?? b.txt');
  await commit('c.txt');
  expect(await git('fsck', '--no-dangling', '--no-reflogs')).toBe('');
});

it("repairing the index of a sparse checkout doesn't restore the excluded files", async () => {
  mkdirSync(join(chat, 'docs'));
  await commit('docs/a.txt');
  await commit('b.txt');
  await git('sparse-checkout', 'set', '--no-cone', '/*', '!/docs/');
  truncateSync(await git('rev-parse', '--path-format=absolute', '--git-path', 'index'));
  await repairCheckoutAfterPowerCut(chat);
  expect(await git('status', '--porcelain')).toBe('');
  expect(existsSync(join(chat, 'docs/a.txt'))).toBe(false);
});

it('an index that is unreadable or refers to lost objects is created again after a power cut', async () => {
  await commit('a.txt');
  truncateSync(await git('rev-parse', '--path-format=absolute', '--git-path', 'index'));
  await repairCheckoutAfterPowerCut(chat);
  expect(await git('status', '--porcelain')).toBe('');
  expect(await readAndClearRepairNoteForAgent(chat)).toContain('staged');

  writeFileSync(join(project, 'mine.txt'), 'mine');
  const before = listObjects();
  await runGit(['add', '.'], project);
  emptyObjectsSince(before);
  await mendInNewProcess(project);
  expect(await runGit(['status', '--porcelain'], project)).toBe('?? mine.txt');
  expect(readFileSync(join(project, 'mine.txt'), 'utf8')).toBe('mine');
});

it('files that a power cut has damaged are restored, and other changes are kept', async () => {
  const damage = { 'empty.txt': '', 'short.txt': 'sho', 'zeros.txt': '\0'.repeat(9) };
  for (const name of [...Object.keys(damage), 'mine.txt', 'other.txt']) await commit(name);
  const index = await git('rev-parse', '--path-format=absolute', '--git-path', 'index');
  const known = readFileSync(index);
  const earlier = Date.now() / 1000 - 10;
  for (const [name, text] of Object.entries({ ...damage, 'other.txt': 'mine' })) {
    const file = join(chat, name);
    writeFileSync(file, text);
    await utimes(file, earlier, earlier);
    const { ctimeNs, mtimeNs } = statSync(file, { bigint: true });
    const times = [name in damage ? ctimeNs : 0n, mtimeNs];
    const entry = known.indexOf(`${name}\0`) - 62;
    times.forEach((time, place) => {
      known.writeUInt32BE(Number(time / 10n ** 9n), entry + 8 * place);
      known.writeUInt32BE(Number(time % 10n ** 9n), entry + 8 * place + 4);
    });
  }
  createHash('sha1')
    .update(known.subarray(0, -20))
    .digest()
    .copy(known, known.length - 20);
  writeFileSync(index, known);
  truncateSync(join(chat, 'mine.txt'));

  await repairCheckoutAfterPowerCut(chat);
  for (const name of Object.keys(damage)) {
    expect(readFileSync(join(chat, name), 'utf8')).toBe(name);
  }
  expect(await git('status', '--porcelain')).toBe('M mine.txt\n M other.txt');
  expect(readAndClearRepairNoteForUser(chat)).toContain('(3)');
});

it('damaged remote-tracking branches are removed after a power cut, so that they can be fetched again', async () => {
  const host = join(home, 'host');
  await runGit(['clone', '-q', '--bare', project, host], home);
  const other = join(home, 'other');
  await runGit(['clone', '-q', host, other], home);
  for (const name of ['first', 'second']) {
    await runGit(['commit', '-q', '--allow-empty', '-m', name], other);
    await runGit(['push', '-q', 'origin', `HEAD:${name}`], other);
  }
  await runGit(['remote', 'add', 'origin', host], project);
  const before = listObjects();
  await runGit(['fetch', '-q'], project);
  emptyObjectsSince(before);
  writeFileSync(join(project, '.git/refs/remotes/origin/first'), '');
  await expect(runGit(['fetch', '-q'], project)).rejects.toThrow();

  await Promise.all([chat, project].map(repairCheckoutAfterPowerCut));
  expect(existsSync(join(project, '.git/vostrel-whole'))).toBe(true);
  await runGit(['fetch', '-q'], project);
  expect(await git('log', '-1', '--format=%s', 'origin/second')).toBe('second');
  expect(await git('fsck', '--no-dangling')).toBe('');
});

it('a checkout is checked for power-cut damage only once after each restart of the computer', async () => {
  const index = await git('rev-parse', '--path-format=absolute', '--git-path', 'index');
  await commit('a.txt');
  await mendInNewProcess(chat);
  truncateSync(index);
  await mendInNewProcess(chat);
  expect(statSync(index).size).toBe(0);
  computer.age -= 60;
  await mendInNewProcess(chat);
  expect(await git('status', '--porcelain')).toBe('');
});

it("the repair after a power cut changes nothing in an undamaged checkout, and never resets the user's own branch", async () => {
  writeFileSync(join(chat, 'staged.txt'), '');
  await git('add', '.');
  await repairCheckoutAfterPowerCut(chat);
  expect(await git('status', '--porcelain')).toBe('A  staged.txt');
  expect(await readAndClearRepairNoteForAgent(chat)).toBe('');

  // Checks that a new branch without a commit doesn't count as damaged.
  await git('switch', '-q', '--orphan', 'fresh');
  computer.age -= 60;
  await mendInNewProcess(chat);
  await expect(git('rev-parse', '--verify', 'HEAD')).rejects.toThrow();

  const before = listObjects();
  await runGit(['commit', '-q', '--allow-empty', '-m', 'Lost'], project);
  emptyObjectsSince(before);
  const lost = readFileSync(join(project, '.git/refs/heads/main'), 'utf8');
  await mendInNewProcess(project);
  expect(readFileSync(join(project, '.git/refs/heads/main'), 'utf8')).toBe(lost);
});
