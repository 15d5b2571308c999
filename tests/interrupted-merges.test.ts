/*
 * Checks that a merge ends up complete in both the project folder and its main branch when a power
 * failure or a lost response interrupts it. Git hooks make the timing exact: they stop a merge at
 * a chosen point of the branch update and create a marker file, for which the test waits before it
 * interrupts anything. Afterwards the application or the cloud service starts again, and
 * `expectFollowed` compares the folder with the branch.
 */
import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { runGit } from '../base/node/git/run-git-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { openNewChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.startInRepository();
});
afterEach(() => working.stop());

const press = (name: string | RegExp) => working.page.getByRole('button', { name }).click(WAIT);
const git = (...args: string[]) => runGit(args, working.project);

/**
 * Simulates a power failure during a merge: the merged files are already in the project folder, but its branch hasn't
 * been updated yet.
 */
async function loseWhileFolderFollows(merge: () => Promise<void>, file: string): Promise<void> {
  const { project, application } = working;
  const before = await git('rev-parse', 'main');
  const [hook, reached] = [join(project, '.git/hooks/reference-transaction'), `${project}-reached`];
  // Git calls this hook with the state of a branch update and passes the affected branches on
  // standard input. In the state "prepared", the branch is locked but not yet moved. The script
  // ignores everything except main, and holds the update only if the merged file is already in the
  // folder. The long sleep keeps it there until the power failure.
  const script = `#!/bin/sh
[ "$1" = prepared ] && grep -q ' refs/heads/main$' || exit 0
[ -e ${file} ] && touch ${reached} && sleep 1000
exit 0
`;
  // Git skips a hook that isn't executable.
  await writeFile(hook, script, { mode: 0o755 });
  await merge();
  await eventually(async () => expect(existsSync(reached)).toBe(true));
  await application.simulatePowerFailure();
  // The hook must be gone before the application restarts, otherwise it would also hold the update
  // that completes the merge.
  await rm(hook);
  await rm(reached);
  // Proves that the failure hit the intended moment: main still points to the old commit, while
  // the file is already staged as new.
  expect(await git('rev-parse', 'main')).toBe(before);
  expect(await git('status', '--porcelain')).toBe(`A  ${file}`);
}

async function expectFollowed(file: string): Promise<void> {
  await eventually(async () => expect(await git('status', '--porcelain')).toBe(''));
  // A clean status alone could also mean that the merge was undone, so the file must be in main as
  // well.
  expect(await git('ls-tree', '--name-only', 'main', file)).toBe(file);
}

it('the project folder contains every merged change, even if a power failure interrupts its update', async () => {
  await sendPrompt(working.page, 'write index.html: Hello');
  await working.page.getByText('1 file changed').waitFor(WAIT);
  // Tries both ways of merging: first publishing the workspace directly, then a pull request with
  // a squash merge.
  await loseWhileFolderFollows(async () => {
    await press('Publish current workspace');
    await working.page.getByRole('dialog').getByRole('button', { name: 'Publish' }).click(WAIT);
  }, 'index.html');
  await working.restart();
  await expectFollowed('index.html');

  await openNewChat(working.page, 'Full access');
  await sendPrompt(working.page, 'write shop.txt: open');
  await working.page.getByText(/^Worked for/).waitFor(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press('Create pull request');
  await press('Squash and merge');
  await loseWhileFolderFollows(() => press('Confirm squash and merge'), 'shop.txt');
  await working.restart();
  await expectFollowed('shop.txt');
  expect(await readFile(join(working.project, 'shop.txt'), 'utf8')).toBe('open\n');
});

it('a merge whose response was lost is displayed as soon as the cloud service is available again', async () => {
  const { page, cloud } = working;
  await sendPrompt(page, 'write shop.txt: open');
  await page.getByText(/^Worked for/).waitFor(WAIT);
  await press('Open side panel');
  await press(/^Changes /);
  await press('Create pull request');
  await press('Squash and merge');
  const hook = join(cloud.folder, 'repositories/hooks/reference-transaction');
  const reached = join(cloud.folder, 'reached');
  // In the state "committed", main has already moved, so the merge has happened. The loop then
  // holds the process for as long as the hook file exists, and the response isn't sent.
  const script = `#!/bin/sh
[ "$1" = committed ] && grep -q ' refs/heads/main$' && touch ${reached} && while [ -e ${hook} ]; do sleep 0.1; done
exit 0
`;
  await writeFile(hook, script, { mode: 0o755 });
  await press('Confirm squash and merge');
  await eventually(async () => expect(existsSync(reached)).toBe(true));
  // Interrupts the service before the hook is removed. In the opposite order, the loop would end
  // and the response could still arrive.
  await cloud.interrupt();
  await rm(hook);
  const doubt = page.getByText('Vostrel will show here whether this PR was merged');
  await doubt.waitFor(WAIT);
  await cloud.resume();
  await page.getByText('Pull request successfully merged').waitFor(WAIT);
  expect(await doubt.count()).toBe(0);
  // Waits for the file first. Before the folder is updated, its status is clean too, and
  // `expectFollowed` would check main only once and too early.
  await eventually(async () => expect(existsSync(join(working.project, 'shop.txt'))).toBe(true));
  await expectFollowed('shop.txt');
});
