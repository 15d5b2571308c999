import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { succeeds } from '../../../../../base/common/succeeds';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { runProgram } from '../../../../../base/node/run-program';
import { commitFile, createTemporaryFolder, setGitIdentity } from '../project-fixture';
import { copyCheckoutState } from '../workspace/worktrees/copy-checkout-state';
import { fastForward } from './fast-forward';
import { fastForwardProjectFolder } from './replace-carried-files';

let outside: string;
let folder: string;
let chats: number;
const git = (...args: string[]) => runGit(args, folder);
const write = (name: string, text: string) => writeFile(join(folder, name), text);
const read = (name: string) => readFile(join(folder, name), 'utf8').catch(() => null);

/** The user has uncommitted changes when a chat begins. */
beforeEach(async () => {
  outside = await createTemporaryFolder(onTestFinished);
  folder = join(outside, 'shop');
  await runGit(['init', '-qb', 'main', folder], outside);
  await setGitIdentity(folder);
  for (const name of ['page', 'gone', 'other']) await commitFile(folder, name, 'old');
  await write('other', 'mine');
  await git('stash', 'push', '-qm', 'mine');
  chats = 0;
  await write('page', 'begun');
  await write('new ü', 'begun');
  await rm(join(folder, 'gone'));
  await write('other', 'mine');
});

const beginChat = async () => {
  chats += 1;
  const chat = join(outside, `chat-${chats}`);
  await git('worktree', 'add', '-q', '--no-checkout', '-b', `chat-${chats}`, chat);
  await copyCheckoutState(folder, chat);
  // The chat discards one of the user's changes that were copied to it.
  await runGit(['checkout', '-q', '--', 'other'], chat);
  return chat;
};

/** Commits the chat's work and creates the squash-merge commit that the git host would put on the main branch. */
const merge = async (chat: string, changes: Record<string, string>) => {
  for (const [name, text] of Object.entries(changes)) await writeFile(join(chat, name), text);
  await runGit(['add', '--all'], chat);
  await runGit(['commit', '-qm', 'Work'], chat);
  return runGit(['commit-tree', 'HEAD^{tree}', '-p', 'main', '-m', 'Squashed'], chat);
};

const listPutAside = async () =>
  (await git('for-each-ref', '--format=%(objectname)', 'refs/vostrel/put-aside'))
    .split('\n')
    .filter(Boolean);

const finished = async (merged: string) => {
  expect(await git('rev-parse', 'main')).toBe(merged);
  expect([await read('page'), await read('new ü')]).toEqual(['done', 'done']);
  expect([await read('gone'), await read('other')]).toEqual([null, 'mine']);
  expect(await git('status', '--porcelain')).toBe('M other');
  // The user's own stash is unchanged.
  expect(await git('stash', 'list')).toMatch(/^stash@\{0\}: .* mine$/);
  const kept = await listPutAside();
  expect(kept).toHaveLength(1);
  expect(await git('show', `${kept}:page`)).toBe('begun');
  expect(await git('show', `${kept}:new ü`)).toBe('begun');
};

/** Runs a shell command before each git command. */
async function wrapGit(before: string) {
  const bin = await createTemporaryFolder(onTestFinished);
  const { stdout } = await runProgram('sh', ['-c', 'command -v git'], { env: process.env });
  const script = `#!/bin/sh\n${before}\nexec ${stdout.toString().trim()} "$@"`;
  await writeFile(join(bin, 'git'), script, { mode: 0o755 });
  return <Result>(work: () => Promise<Result>): Promise<Result> => {
    vi.stubEnv('PATH', bin + delimiter + process.env.PATH);
    return work().finally(() => vi.unstubAllEnvs());
  };
}

it("fastForwardProjectFolder replaces the user's uncommitted changes with the merged versions if the merged chat started from these changes", async () => {
  await git('add', 'page');
  const merged = await merge(await beginChat(), { page: 'done', 'new ü': 'done' });
  await fastForwardProjectFolder(folder, merged);
  await finished(merged);
});

it.each([
  ['equals the merged version', 'done'],
  ['equals the last commit', 'old'],
])(
  'fastForwardProjectFolder keeps a staged version of a file if the file on disk %s',
  async (_, textOnDisk) => {
    await git('stash', '-qu');
    const stageThenWrite = async (stagedText: string) => {
      await write('page', stagedText);
      await git('add', 'page');
      await write('page', textOnDisk);
    };
    await stageThenWrite('the good version');
    const merged = await merge(await beginChat(), { page: 'done' });
    const replaced = await fastForwardProjectFolder(folder, merged);
    expect([await read('page'), await git('status', '--porcelain')]).toEqual(['done', '']);
    expect(replaced).toMatchObject([{ names: ['page'], isStaged: true }]);
    expect(await git('show', `${replaced[0]?.commit}:page`)).toBe('the good version');

    // The second backup has the same files on disk, but another staged version.
    await git('reset', '-q', '--hard', 'HEAD^');
    await stageThenWrite('an even better version');
    const replacedLater = await fastForwardProjectFolder(folder, merged);
    expect(await git('show', `${replacedLater[0]?.commit}:page`)).toBe('an even better version');
  },
);

it('fastForwardProjectFolder names the files of which it has replaced only the staged version, even if it has also replaced others', async () => {
  await write('other', 'the good version');
  await git('add', 'other');
  await write('other', 'old');
  const merged = await merge(await beginChat(), { page: 'done', other: 'done' });
  const replaced = await fastForwardProjectFolder(folder, merged);
  expect(replaced).toMatchObject([{ names: ['page'] }, { names: ['other'], isStaged: true }]);
  const texts = replaced.map(({ commit, names }) => git('show', `${commit}:${names[0]}`));
  expect(await Promise.all(texts)).toEqual(['begun', 'the good version']);
});

it('fastForwardProjectFolder works if the user has replaced a folder with a link, or a file with a folder', async () => {
  for (const place of ['kit', 'parts']) await mkdir(join(folder, place));
  const names = ['kit/one', 'parts/two', 'flat'];
  for (const name of names) await write(name, 'old');
  await git('add', ...names);
  await git('commit', '-qm', 'Folders', ...names);
  await rm(join(folder, 'kit'), { recursive: true });
  await symlink('parts', join(folder, 'kit'));
  await rm(join(folder, 'flat'));
  await mkdir(join(folder, 'flat'));
  await write('flat/three', 'begun');
  const merged = await merge(await beginChat(), { page: 'done', 'new ü': 'done' });
  await fastForwardProjectFolder(folder, merged);
  await finished(merged);
  expect([await read('kit/two'), await read('flat/three')]).toEqual(['old', 'begun']);
});

it('fastForwardProjectFolder works if the merged commit replaces a file with a folder', async () => {
  await write('kit', 'old');
  await git('add', 'kit');
  await git('commit', '-qm', 'Kit', 'kit');
  const chat = await beginChat();
  await rm(join(chat, 'kit'));
  await mkdir(join(chat, 'kit/parts'), { recursive: true });
  const merged = await merge(chat, { page: 'done', 'new ü': 'done', 'kit/parts/one': 'new' });
  await fastForwardProjectFolder(folder, merged);
  await finished(merged);
  expect(await read('kit/parts/one')).toBe('new');
});

it('fastForwardProjectFolder can be called again after git was killed, no matter during which command', async () => {
  const chat = await beginChat();
  const merged = await merge(chat, { page: 'done', 'new ü': 'done' });
  const left = join(outside, 'left');
  // Simulates an interruption: git commands fail once the counter in the file `left` reaches 0.
  const withWrapped = await wrapGit(`read -r left < '${left}'; [ "$left" -gt 0 ] || exit 137
echo $((left - 1)) > '${left}'`);

  for (let commands = 8; ; commands += 1) {
    await writeFile(left, `${commands}\n`);
    const replacing = withWrapped(() => fastForwardProjectFolder(folder, merged));
    const isDone = await succeeds(replacing);
    if (isDone) break;
    expect(['begun', 'done']).toContain(await read('page'));
    expect(await read('other')).toBe('mine');
  }
  await finished(merged);
});

it('fastForwardProjectFolder deletes the old copy of an uncommitted file that a chat has renamed and committed', async () => {
  await write('other', 'begun');
  const chat = await beginChat();
  await runGit(['rm', '-q', 'other'], chat);
  await fastForwardProjectFolder(folder, await merge(chat, { renamed: 'begun', page: 'done' }));
  expect([await read('other'), await read('renamed')]).toEqual([null, 'begun']);
});

describe('fastForwardProjectFolder changes nothing', () => {
  const stays = async (merged: string, reason: string) => {
    const state = () =>
      Promise.all([git('rev-parse', 'HEAD'), git('status', '--porcelain'), git('diff', 'HEAD')]);
    const before = await state();
    await expect(fastForwardProjectFolder(folder, merged)).rejects.toThrow(reason);
    expect(await state()).toEqual(before);
    expect(await listPutAside()).toEqual([]);
  };

  it('when the user has changed a file again since the chat started', async () => {
    const chat = await beginChat();
    await write('page', 'more');
    const merged = await merge(chat, { page: 'done' });
    await stays(merged, 'it has uncommitted changes to page.');
    await beginChat();
    await stays(merged, 'it has uncommitted changes to page.');
  });

  it("when it would discard uncommitted changes that the merged commit doesn't contain", async () => {
    const lines = Array.from({ length: 9 }, (_, place) => `line ${place}\n`).join('');
    await commitFile(folder, 'long', lines);
    await write('long', `${lines}begun\n`);
    const merged = await merge(await beginChat(), { long: `done\n${lines}` });
    await stays(merged, 'it has uncommitted changes to long.');
  });

  it('when the merged commit deletes a file that the user has changed', async () => {
    const chat = await beginChat();
    await runGit(['rm', '-q', 'other'], chat);
    await stays(await merge(chat, { page: 'done' }), 'it has uncommitted changes to other.');
  });

  it('while a merge is in progress', async () => {
    const merged = await merge(await beginChat(), { page: 'done' });
    await git('update-ref', 'MERGE_HEAD', 'HEAD');
    await stays(merged, 'is in progress there.');
  });

  it('when a folder would replace a file that git ignores', async () => {
    const chat = await beginChat();
    await mkdir(join(chat, 'data'));
    const merged = await merge(chat, { page: 'done', 'data/list': 'new' });
    await writeFile(join(folder, '.git/info/exclude'), 'data\n');
    await write('data', 'in no commit');
    await stays(merged, 'it has other content at data.');
    expect(await read('data')).toBe('in no commit');
  });

  it('when a file would replace a folder in which the user has staged a file', async () => {
    const chat = await beginChat();
    const merged = await merge(chat, { page: 'done', data: 'new' });
    await mkdir(join(folder, 'data'));
    await write('data/list', 'in no commit');
    await git('add', 'data/list');
    await expect(fastForward(folder, merged)).rejects.toThrow('data/list would be lost.');
    await stays(merged, 'it has other content at data/list.');
    expect(await read('data/list')).toBe('in no commit');
  });

  it('when a file would replace a folder with changed or ignored files', async () => {
    await mkdir(join(folder, 'kït'));
    await write('kït/one', 'old');
    await git('add', 'kït');
    await git('commit', '-qm', 'Kit', 'kït');
    const chat = await beginChat();
    await rm(join(chat, 'kït'), { recursive: true });
    const merged = await merge(chat, { page: 'done', kït: 'new' });
    await write('kït/one', 'changed');
    await stays(merged, 'it has uncommitted changes to kït/one.');
    await write('kït/one', 'old');
    await writeFile(join(folder, '.git/info/exclude'), 'two\n');
    await write('kït/two', 'in no commit');
    await stays(merged, 'it has other content at kït/two.');
    expect(await read('kït/two')).toBe('in no commit');
    await rm(join(folder, 'kït/two'));
    await fastForwardProjectFolder(folder, merged);
    expect(await read('kït')).toBe('new');
  });

  it('when the user saves a file just before it would be replaced', async () => {
    const merged = await merge(await beginChat(), { page: 'done', 'new ü': 'done' });
    const before = await git('status', '--porcelain');
    const withWrapped = await wrapGit(`case "$*" in *"-m -u"*) echo late > '${folder}/page'; esac`);
    const replacing = withWrapped(() => fastForwardProjectFolder(folder, merged));
    await expect(replacing).rejects.toThrow('page');
    expect(await read('page')).toBe('late\n');
    expect(await git('status', '--porcelain')).toBe(before);
    expect(await listPutAside()).toEqual([]);
  });
});
