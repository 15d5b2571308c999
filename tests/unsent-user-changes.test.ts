import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import {
  commitFile,
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { WAIT } from './eventually';
import { GitHub, isGhInstalled } from './github/github';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

const SHOP = 'ada/shop';
const HOOK = `#!/bin/sh
if grep -q '^wip' "$1"; then echo 'Say what you did.'; exit 1; fi
`;

let github: GitHub;
let working: WorkingApplication;
let page: Page;
const git = (...args: string[]) => runGit(args, working.project);

/** Prepares a project in which the user works on a local branch, with uncommitted and untracked files. */
async function begin(folder: string): Promise<void> {
  const run = (...args: string[]) => runGit(args, folder);
  const home = join(folder, '..');
  await github.signIn(home, undefined, join(home, 'config'));
  await makeRepository(folder);
  await setGitIdentity(folder);
  await commitFile(folder, 'index.html', 'Shop\n');
  await run('push', '-q', github.pathOf(SHOP), 'main');
  await run('remote', 'add', 'origin', `https://github.com/${SHOP}.git`);
  await run('update-ref', 'refs/remotes/origin/main', 'main');
  await run('switch', '-qc', 'spike');
  await commitFile(folder, 'cart.html', 'Cart\n');
  // Sets up a folder for git hooks in the project, as tools such as Husky do.
  await mkdir(join(folder, '.hooks'));
  await writeFile(join(folder, '.hooks/.gitignore'), '*');
  await writeFile(join(folder, '.hooks/commit-msg'), HOOK, { mode: 0o755 });
  await run('config', 'core.hooksPath', '.hooks');
  await writeFile(join(folder, 'todo.txt'), 'private\n');
  await writeFile(join(folder, 'index.html'), 'Shop, half done\n');
}

beforeAll(async () => {
  if (!isGhInstalled) return;
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  github = await GitHub.start();
  await github.createRepository(SHOP);
  working = await WorkingApplication.start(begin, github.settings);
  ({ page } = working);
  const settings = JSON.stringify({ permissionMode: 'full_access' });
  await page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
});
afterAll(async () => {
  await working?.stop();
  await github?.stop();
  vi.unstubAllEnvs();
});

const press = (name: string | RegExp) =>
  page.getByRole('button', { name, disabled: false }).first().click(WAIT);
const seen = (text: string | RegExp) => page.getByText(text).first().waitFor(WAIT);
const describeCommit = (words: string) =>
  page.getByRole('textbox', { name: 'Commit message' }).fill(words, WAIT);

async function beginChat(prompt: string): Promise<void> {
  await openNewChat(page, 'Full access');
  await sendPrompt(page, prompt);
  await seen(/^Worked for/);
}

async function openChanges(): Promise<void> {
  await press('Open side panel');
  await press(/^Changes /);
}

it.runIf(isGhInstalled)(
  "chats send the user's own changes to GitHub only if the user has agreed to it",
  async () => {
    const before = await git('status', '--porcelain');

    await beginChat('read todo.txt');
    await press('Sync GitHub');
    await seen(
      /the changes in your project folder: index\.html, todo\.txt\. .* on spike that aren’t on GitHub yet: “cart\.html”\.$/,
    );
    await press('Cancel');
    expect(await github.read(SHOP, 'for-each-ref', '--format=%(refname:short)')).toBe('main');

    await beginChat('write first.txt: one');
    await openChanges();
    await describeCommit('wip');
    await press('Commit changes');
    await seen(/files that you have changed, but the agent has not: index\.html, todo\.txt\. /);
    await press('Leave out');
    await seen(/Say what you did\./);
    await describeCommit('Add the first');
    await press('Commit changes');
    await seen('Committed changes successfully.');
    const [branch = ''] = (
      await git('branch', '--format=%(refname:short)', '--list', 'vostrel/*')
    ).split('\n');
    expect(await git('log', '--format=%s', '--name-only', `spike..${branch}`)).toBe(
      'Add the first\n\nfirst.txt',
    );

    // Switches to another branch and back while a chat is running, as the user might do.
    await git('switch', '-q', 'main');
    await beginChat('write second.txt: two');
    await git('switch', '-q', 'spike');
    await press('Sync GitHub');
    await seen(
      /^Synced to GitHub on vostrel.*\. As you chose earlier, Vostrel did not commit index\.html, todo\.txt\.$/,
    );

    await beginChat('write third.txt: three');
    await openChanges();
    await press('Push spike first');
    await seen('Pushed spike.');
    await press('Create pull request');
    await seen(
      /^Created PR .* As you chose earlier, Vostrel did not commit index\.html, todo\.txt\.$/,
    );
    await press('Squash and merge');
    await press('Confirm squash and merge');
    await seen(/^Merged PR/);

    expect(await readFile(join(working.project, 'third.txt'), 'utf8')).toBe('three\n');
    expect([await git('status', '--porcelain'), await git('stash', 'list')]).toEqual([before, '']);
    const sent = await github.read(SHOP, 'log', '--branches', '-p', '--format=%s');
    expect(sent).toContain('+two');
    expect(sent).not.toMatch(/private|half done|first\.txt/);
  },
);

it.runIf(isGhInstalled)(
  'a pull request can leave out the old version of a commit that the user has amended since the chat began',
  async () => {
    const key = join(working.project, 'key.txt');
    await writeFile(key, 'secret-key\n');
    await git('add', 'key.txt');
    await git('commit', '-qm', 'Key', 'key.txt');
    await beginChat('write fourth.txt: four');
    await writeFile(key, 'From the environment\n');
    await git('commit', '-q', '--amend', '--no-edit', 'key.txt');
    await openChanges();
    await press('Create pull request');
    await seen(
      /Nothing was pushed\. You removed these commits from your spike, but this chat still has them: “Key”/,
    );
    await press('Continue without these commits');
    await seen(/branch has a commit that you haven't pushed to GitHub yet: “Key”/);
    await press('Push anyway');
    await seen(/^Created PR/);
    const sent = await github.read(SHOP, 'log', '--branches', '-p', '--format=%s');
    expect(sent).toContain('+four');
    expect(sent).not.toContain('secret-key');
  },
);
