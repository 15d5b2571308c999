import { access, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import {
  makeIndexLockLookStale,
  startCommitThatKeepsIndexLocked,
} from '../base/node/git/unfinished-commit-fixture';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.startInRepository();
});
afterEach(() => working.stop());

it('the user reviews, stages, reverts and commits the changes of an agent', async () => {
  const { page, project } = working;
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click(WAIT);
  const say = (text: string) => sendPrompt(page, text);
  const before = await runGit(['rev-parse', 'HEAD'], project);
  await say('write one.txt: first');
  await page.getByText('1 file changed').waitFor(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press(/^one.txt Untracked/);
  const diff = page.getByRole('region', { name: 'Diff for one.txt' });
  await diff.waitFor(WAIT);
  const place = await diff.boundingBox();
  await say('write [two] words.txt: second');
  const second = page.getByRole('button', { name: '[two] words.txt Untracked' });
  await second.waitFor(WAIT);
  // The open diff must stay in the same place when another file changes.
  expect(await diff.boundingBox()).toEqual(place);
  await second.click(WAIT);
  await page.getByRole('group', { name: 'Changes: [two] words.txt' }).getByText('second').waitFor();
  expect(await findSeriousAccessibilityProblems(page, '.right-rail__slot')).toEqual([]);

  const chat = String(new URL(page.url()).pathname.split('/').at(-1));
  const folder = await working.getChatFolder(chat);
  await press('Show uncommitted changes');
  const card = (name: string) => page.locator('.diff-card', { hasText: name });
  await card('one.txt').getByRole('button', { name: 'Stage file' }).click(WAIT);
  await card('one.txt').waitFor({ state: 'detached', ...WAIT });
  await card('[two] words.txt').getByRole('button', { name: 'Revert file' }).click(WAIT);
  await press('Delete file');
  await page.getByText('No changes in the working tree').waitFor(WAIT);
  await expect(access(join(folder, '[two] words.txt'))).rejects.toThrow();

  await page.getByRole('tab', { name: 'Changes' }).click(WAIT);
  await press('Commit changes');
  await page.getByText('Committed changes successfully.').waitFor(WAIT);
  await press(/^one.txt Committed/);
  await page.getByRole('group', { name: 'Changes: one.txt' }).getByText('first').waitFor(WAIT);
  expect(await runGit(['log', '--format=%s', '-1'], folder)).toBe('Update one.txt');
  expect(await runGit(['rev-parse', 'HEAD'], project)).toBe(before);
  expect(await runGit(['status', '--porcelain'], project)).toBe('');

  await removeFolderWithRetries(folder);
  await press('Repair worktree');
  await eventually(async () =>
    expect(await readFile(join(folder, 'one.txt'), 'utf8')).toBe('first\n'),
  );
  await page.getByText('This chat’s worktree is missing.').waitFor({ state: 'detached', ...WAIT });
  await say('write three.txt: third');
  await press('All changes');
  await press('Uncommitted changes: 1 file');
  await press(/^three.txt Untracked/);

  await removeFolderWithRetries(folder);
  await say('write three.txt: once more');
  await page.getByText(/This chat's worktree was missing\. It was created again/).waitFor(WAIT);

  await removeFolderWithRetries(folder);
  // Simulates a development server that creates its folder again after the worktree was deleted.
  await mkdir(join(folder, '.next'), { recursive: true });
  await say('write four.txt: fourth');
  await page.getByText(/This chat's previous worktree, .* no longer belongs/).waitFor(WAIT);
  const restored = await working.getChatFolder(chat);
  expect((await readdir(restored)).sort()).toEqual(['.git', 'four.txt', 'one.txt', 'readme.md']);
  expect(await readdir(folder)).toEqual(['.next']);
});

it("a commit contains the user's message and no secret files, even if git was killed during an earlier commit", async () => {
  const { page, cloud } = working;
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click(WAIT);
  await sendPrompt(page, 'write one.txt: first');
  await page.getByText('1 file changed').waitFor(WAIT);
  const folder = await working.getChatFolder(
    String(new URL(page.url()).pathname.split('/').at(-1)),
  );
  await writeFile(join(folder, '.env'), 'KEY=secret\n');
  const kill = await startCommitThatKeepsIndexLocked(folder);
  await press('Open side panel');
  await press(/^Changes /);
  await press(/^one.txt Untracked/);
  await page.getByLabel('Commit message').fill('Begin with one');
  await press('Commit changes');
  const isAtWork = page.getByText(
    /^“git .*commit -a.*” \(process \d+\) is changing this repository/,
  );
  await isAtWork.waitFor(WAIT);
  await kill();
  await makeIndexLockLookStale(folder);
  await press('Commit changes');
  await page.getByText(/^Committed changes successfully\. “\.env” was left out/).waitFor(WAIT);
  expect(await page.getByRole('button', { name: /^one.txt Untracked/ }).count()).toBe(0);
  expect(await runGit(['log', '--format=%s', '-1'], folder)).toBe('Begin with one');
  expect(await runGit(['ls-tree', '--name-only', 'HEAD'], folder)).toBe('one.txt\nreadme.md');

  const detail = { code: 'disk_full', message: 'The disk is full.', retryable: true };
  const path = '/agents/conversation-actors/*/commands';
  await cloud.addFault({ kind: 'status', status: 507, body: { detail }, method: 'POST', path });
  await sendPrompt(page, 'write two.txt: second');
  await page.getByText('The disk is full. Free up some space, then try again.').waitFor(WAIT);
});
