import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { setGitIdentity } from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

it("a chat's work can be merged into a project that had no commits", async () => {
  const working = await WorkingApplication.start(async (folder) => {
    await runGit(['init', '-q', '-b', 'main'], folder);
    await setGitIdentity(folder);
    await writeFile(join(folder, 'own.txt'), 'mine\n');
    await writeFile(join(folder, '.env'), 'KEY=secret\n');
  });
  onTestFinished(() => working.stop());
  const { page, project } = working;
  const git = (...args: string[]) => runGit(args, project);
  const settings = JSON.stringify({ permissionMode: 'full_access' });
  await page.evaluate(`localStorage.setItem('vostrel.modelSelection.v1', '${settings}')`);
  const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click(WAIT);

  await openNewChat(page, 'Full access');
  await sendPrompt(page, 'write shop.txt: open');
  await page.getByText(/^Worked for/).waitFor(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press(/^shop.txt Untracked/);
  const request = { projectId: working.checkout.id, projectPath: project };
  expect(await working.call('custodyRequestBackup', request)).toEqual({ success: true });
  await press('Create pull request');
  await press('Squash and merge');
  await press('Confirm squash and merge');
  await page.getByText('Merged PR #1.').first().waitFor(WAIT);
  await eventually(async () =>
    expect(await readFile(join(project, 'shop.txt'), 'utf8')).toBe('open\n'),
  );
  const files = await git('ls-tree', '-r', '--name-only', 'main');
  expect(files.split('\n')).toEqual(['own.txt', 'shop.txt']);
  expect(await git('status', '--porcelain')).toBe('');
  expect(await readFile(join(project, '.env'), 'utf8')).toBe('KEY=secret\n');
});
