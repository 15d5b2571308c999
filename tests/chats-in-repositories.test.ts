import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/patient-git-fixture';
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

/** Where the chat works once it has written the file. */
async function writes(chat: string, name: string): Promise<string> {
  await working.submit(chat, `write ${name}: ${chat}`);
  return vi.waitFor(async () => {
    const folder = await working.folderOf(chat);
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

it('three chats at once leave the user alone, and each has a branch with its own work', async () => {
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

it('a chat goes on after its files and its branch were cleaned up', async () => {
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
