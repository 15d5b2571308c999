import { mkdir, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { addLocalIgnoreRules } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../../project-fixture';
import { copyCheckoutState } from '../worktrees/copy-checkout-state';
import { readUserChangesRecordedAtChatStart } from './carried-files';
import { removeUserChangesFromWorktree } from './remove-user-files';
import { findFilesWithUserChanges, findUserFilesUnchangedByChat } from './user-files';

let project: string;
let chat: string;
const write = (folder: string, name: string, text: string) => writeFile(join(folder, name), text);
const statusOf = (folder: string) => runGit(['status', '--porcelain', '-uall'], folder);
const namesOf = async () => [...(await findUserFilesUnchangedByChat(chat)).keys()].sort();
async function remove() {
  const [kept = null] = await removeUserChangesFromWorktree(
    chat,
    await findFilesWithUserChanges(chat),
  );
  return kept;
}

beforeEach(async () => {
  project = join(await createTemporaryFolder(onTestFinished), 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
  for (const name of ['begun.ts', 'gone.ts', 'page.ts']) await commitFile(project, name, 'old');
  await write(project, 'begun.ts', 'half done');
  await write(project, 'page.ts', 'half done');
  await rm(join(project, 'gone.ts'));
  await mkdir(join(project, 'notes'));
  await write(project, 'notes/mine.md', 'private');
  await write(project, '.env', 'KEY=1');
  chat = join(`${project}-vostrel-worktrees`, 'chat');
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-b', 'chat', chat], project);
  await copyCheckoutState(project, chat);
  await addLocalIgnoreRules(project, ['.env']);
});

it('the user’s uncommitted files in a chat count as their own until the chat changes or commits them', async () => {
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts', 'notes/mine.md', 'page.ts']);
  await write(chat, 'page.ts', 'done');
  await write(chat, 'new.ts', 'new');
  await runGit(['add', 'notes'], chat);
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts', 'notes/mine.md']);
  await runGit(['commit', '-qm', 'Notes', 'notes'], chat);
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts']);
  expect(await findUserFilesUnchangedByChat(project)).toEqual(new Map());
});

it('removing the user’s own files from a chat keeps the chat’s own changes and ignored files', async () => {
  await write(chat, 'page.ts', 'done');
  await write(chat, 'new.ts', 'new');
  await runGit(['add', 'new.ts', 'notes'], chat);
  const before = await statusOf(project);
  expect(await remove()).toBeNull();
  expect(await statusOf(chat)).toBe('A  new.ts\n M page.ts');
  expect(await readdir(chat)).not.toContain('notes');
  expect(await readFile(join(chat, '.env'), 'utf8')).toBe('KEY=1');
  expect([await statusOf(project), await runGit(['stash', 'list'], project)]).toEqual([before, '']);
});

it("removing the user's files from a chat succeeds if the agent has replaced a submodule with regular files", async () => {
  const part = join(chat, 'part');
  await mkdir(part);
  await makeRepository(part);
  await runGit(['add', 'part'], chat);
  await runGit(['commit', '-qm', 'Part', 'part'], chat);
  await rm(join(part, '.git'), { recursive: true });
  await runGit(['rm', '-q', '--cached', 'part'], chat);
  await runGit(['add', 'part'], chat);
  expect(await remove()).toBeNull();
  expect(await statusOf(chat)).toBe('D  part\nA  part/readme.md');
});

it("removing the user's files from a chat saves the files in a commit if the project folder no longer contains them", async () => {
  await write(project, 'begun.ts', 'more');
  await rm(join(project, 'notes/mine.md'));
  const before = await statusOf(project);
  const kept = await remove();
  expect(kept?.names.sort()).toEqual(['begun.ts', 'notes/mine.md']);
  expect(await statusOf(chat)).toBe('');
  expect([await statusOf(project), await runGit(['stash', 'list'], project)]).toEqual([before, '']);
  await runGit(['stash', 'apply', '-q', kept?.commit ?? ''], chat);
  expect(await statusOf(chat)).toBe('M begun.ts\nA  notes/mine.md');
  expect(await readFile(join(chat, 'begun.ts'), 'utf8')).toBe('half done');
});

it('files that the user has never committed are found after the agent has changed, moved or copied them', async () => {
  await write(project, 'notes/long.md', 'Thoughts');
  await write(project, 'empty.md', '');
  await runGit(['worktree', 'remove', '--force', chat], project);
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-B', 'chat', chat], project);
  await copyCheckoutState(project, chat);
  await rm(join(project, 'notes/long.md'));
  await write(chat, 'page.ts', 'formatted');
  await write(chat, 'new.ts', 'new');
  await write(chat, 'also-empty.ts', '');
  await write(chat, 'notes/mine.md', '# private');
  await write(chat, 'copy.md', 'private');
  await mkdir(join(chat, 'docs'));
  await rename(join(chat, 'notes/long.md'), join(chat, 'docs/long.md'));
  await rename(join(chat, 'begun.ts'), join(chat, 'renamed.ts'));
  await runGit(['add', 'docs', 'renamed.ts'], chat);
  const own = await findFilesWithUserChanges(chat);
  const reworked = [...own].filter(([, { isReworked }]) => isReworked).map(([name]) => name);
  expect(reworked.sort()).toEqual(['copy.md', 'docs/long.md', 'notes/mine.md']);
  expect(await namesOf()).toEqual(['empty.md', 'gone.ts']);

  expect((await remove())?.names.sort()).toEqual(reworked);
  expect(await statusOf(chat)).toBe(
    'D begun.ts\n M page.ts\nA  renamed.ts\n?? also-empty.ts\n?? new.ts',
  );
  expect(await readFile(join(project, 'notes/mine.md'), 'utf8')).toBe('private');

  // Once the file has been committed, later changes to it are attributed to the chat.
  await write(chat, 'empty.md', '');
  await runGit(['add', 'empty.md'], chat);
  await runGit(['commit', '-qm', 'Yes'], chat);
  await write(chat, 'empty.md', 'by the agent');
  expect([...(await findFilesWithUserChanges(chat)).keys()]).toEqual([]);
});

it("a committed file doesn't count as the user's own work if the agent has renamed the file", async () => {
  await commitFile(project, 'licence.md', 'Free');
  await commitFile(project, 'guide.md', 'Guide');
  const host = await runGit(['rev-parse', 'HEAD'], project);
  await runGit(['mv', 'guide.md', 'docs.md'], project);
  await runGit(['commit', '-qm', 'Docs'], project);
  await write(project, 'licence.bak', 'Free');
  await write(project, 'mine.md', 'private');
  await runGit(['worktree', 'remove', '--force', chat], project);
  await runGit(['worktree', 'add', '-q', '--no-checkout', '-B', 'chat', chat], project);
  await copyCheckoutState(project, chat);
  await runGit(['mv', 'licence.md', 'LICENCE'], chat);
  await runGit(['reset', '-q', '--soft', host], chat);
  await write(chat, 'mine.md', '# private');
  await runGit(['add', '-N', '.'], chat);
  const own = await findFilesWithUserChanges(chat);
  expect([...own.keys()].sort()).toEqual(['docs.md', 'guide.md', 'licence.bak', 'mine.md']);
  await remove();
  expect(await statusOf(chat)).toBe('R  licence.md -> LICENCE');
  expect(await readFile(join(chat, 'guide.md'), 'utf8')).toBe('Guide');
});

it('the user’s own files aren’t removed from a chat if the agent has changed one in the meantime', async () => {
  const own = await findUserFilesUnchangedByChat(chat);
  await write(chat, 'notes/mine.md', 'by the agent');
  await expect(removeUserChangesFromWorktree(chat, own)).rejects.toThrow('changed in the meantime');
  expect(await readFile(join(chat, 'notes/mine.md'), 'utf8')).toBe('by the agent');
  expect(await namesOf()).toEqual(['begun.ts', 'gone.ts', 'page.ts']);
});

it('lists of the user’s files from earlier Vostrel versions are read, and outdated copies are deleted', async () => {
  const notes = join(project, '.git/vostrel-chats/chat');
  const { versions } = await readUserChangesRecordedAtChatStart(chat);
  const former = join(project, '.git/worktrees/chat/carried-changes');
  await writeFile(former, JSON.stringify([...versions]));
  for (const name of ['carried-changes', 'carried-lines']) await rm(join(notes, name));
  await mkdir(join(notes, 'carried-texts'));
  const gone = ['carried-texts/0a', 'begun-files', 'log-7', '../../vostrel-stashes'];
  for (const name of gone) await writeFile(join(notes, name), 'private');
  const longAgo = new Date(Date.now() - 100 * 24 * 60 * 60 * 1000);
  for (const name of ['lost', 'lost-long-ago']) await mkdir(join(notes, '..', name));
  await utimes(join(notes, '../lost-long-ago'), longAgo, longAgo);

  vi.resetModules();
  const restarted = await import('./user-files');
  await write(chat, 'notes/mine.md', '# private');
  await write(chat, 'page.ts', 'done');
  expect([...(await restarted.findFilesWithUserChanges(chat)).keys()].sort()).toEqual([
    'begun.ts',
    'gone.ts',
    'notes/mine.md',
  ]);
  expect(await readdir(notes)).toEqual([]);
  expect((await readdir(join(notes, '..'))).sort()).toEqual(['chat', 'lost']);
  expect(await readdir(join(project, '.git'))).not.toContain('vostrel-stashes');
});
