import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { WAIT } from './eventually';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let project: string;
const git = (...args: string[]) => runGit(args, project);
const state = () => git('status', '--porcelain', '--branch');

beforeEach(async () => {
  working = await WorkingApplication.start(async (folder) => {
    await makeRepository(folder);
    await runGit(['branch', '-m', 'develop'], folder);
  });
  project = working.project;
});
afterEach(() => working.stop());

/** Lets the chat write a file, and returns the folder in which it works. */
async function writes(chat: string, name: string): Promise<string> {
  await working.submit(chat, `write ${name}: ${chat}`);
  return vi.waitFor(async () => {
    const folder = await working.getChatFolder(chat);
    expect(folder).not.toBe(project);
    expect(await readFile(join(folder, name), 'utf8')).toBe(`${chat}\n`);
    return folder;
  }, WAIT);
}

async function commits(chat: string, folder: string): Promise<string> {
  const request = { conversationId: chat, projectPath: folder, operation: 'commit' };
  expect(await working.call('runGitAction', request)).toMatchObject({ success: true });
  return runGit(['branch', '--show-current'], folder);
}

async function ownState() {
  const list = async (...args: string[]) =>
    (await git(...args))
      .split('\n')
      .filter((line) => !/^(?:refs\/heads\/|branch\.)vostrel\//.test(line));
  return {
    status: await state(),
    index: await git('ls-files', '--stage'),
    stashes: await git('log', '-g', '--format=%H %gs', 'stash'),
    refs: await list('for-each-ref', '--format=%(refname) %(objectname)'),
    settings: await list('config', '--local', '--list'),
    exclude: await readFile(join(project, '.git/info/exclude'), 'utf8'),
  };
}

it("agents can't access the user's git stashes, and their commits run the user's git hooks", async () => {
  await writeFile(join(project, 'readme.md'), 'For later');
  await git('stash', 'push', '-qm', 'mine');
  await writeFile(join(project, 'readme.md'), 'Half done');
  await git('config', 'core.hooksPath', '.git/hooks');
  const hook = '#!/bin/sh\ngrep -q good *.txt || { echo Not good. >&2; exit 1; }\n';
  await writeFile(join(project, '.git/hooks/pre-commit'), hook, { mode: 0o755 });
  const before = await ownState();

  const chats = [await working.newChat(), await working.newChat()];
  for (const chat of chats) {
    const folder = await writes(chat, 'work.txt');
    await working.submit(chat, 'run git stash -u; git stash pop; touch done\nwrite next.txt: bad');
    await vi.waitFor(() => readFile(join(folder, 'next.txt')), WAIT);
    expect(await readdir(folder)).not.toContain('done');
    expect(await readFile(join(folder, 'work.txt'), 'utf8')).toBe(`${chat}\n`);
    const request = { conversationId: chat, projectPath: folder, operation: 'commit' };
    const refused = { success: false, error: expect.stringContaining('Not good.') };
    expect(await working.call('runGitAction', request)).toMatchObject(refused);
    await writeFile(join(folder, 'work.txt'), 'good');
    await commits(chat, folder);
  }
  expect(await ownState()).toEqual(before);
});

it("three simultaneous chats leave the user's checkout unchanged, and each has a branch with its own work", async () => {
  await writeFile(join(project, 'readme.md'), 'Half done');
  const before = await state();
  const chats = [await working.newChat(), await working.newChat(), await working.newChat()];
  const folders = await Promise.all(chats.map((chat) => writes(chat, `${chat}.txt`)));
  const branches = await Promise.all(
    chats.map((chat, place) => commits(chat, String(folders[place]))),
  );
  expect(new Set(branches).size).toBe(3);
  for (const [place, branch] of branches.entries()) {
    const changed = await git('diff', '--name-only', `develop...${branch}`);
    expect(changed.split('\n').sort()).toEqual([`${chats[place]}.txt`, 'readme.md']);
    expect(await git('log', '--format=%ae', `develop..${branch}`)).toBe('host@vostrel.localhost');
  }
  expect(await state()).toBe(before);
  expect(await readFile(join(project, 'readme.md'), 'utf8')).toBe('Half done');
});

it('a chat continues after its worktree and its branch were deleted', async () => {
  const chat = await working.newChat();
  const folder = await writes(chat, 'first.txt');
  const branch = await commits(chat, folder);
  await git('merge', '-q', branch);
  await git('worktree', 'remove', folder);
  await git('branch', '-D', branch);

  const next = await writes(chat, 'second.txt');
  expect((await readdir(next)).sort()).toEqual(['.git', 'first.txt', 'readme.md', 'second.txt']);
  expect(await commits(chat, next)).not.toBe(branch);
  expect(await state()).toBe('## develop');
});
