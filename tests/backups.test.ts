/*
 * Follows one project through its whole life with backups: creation, changes from the window and
 * from a simulated second computer, loss of the folder, restoration, removal and onboarding. The
 * steps form a single long test because each needs the history that the earlier ones have left. It
 * checks results with real git commands in the project's folder, and takes the commands for
 * restoring from the documentation, so that these instructions are tested too.
 */
import { execFile } from 'node:child_process';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, onTestFailed } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { TestApplication, TestCloud } from './application-fixture';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { FolderChooser } from './folder-chooser';
import { sendPrompt } from './send-prompt';
import { callBridge, createCloudClient, signIn } from './signed-in-window';

let closeDisplay: () => void;
let cloud: TestCloud;
let application: TestApplication;

beforeAll(async () => {
  // The display has to be open before the application starts, which receives its name from the
  // environment. The hook below closes everything in the reverse order.
  closeDisplay = await openDisplay();
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address, { DISPLAY: process.env.DISPLAY ?? '' });
});
afterAll(async () => {
  await application.remove();
  await cloud.stop();
  closeDisplay();
});

/**
 * Uses the application's home folder, so git finds the same configuration as the application does.
 * Git must not ask for a password, because nobody could answer. A command that fails rejects the
 * promise, which either fails the test or makes eventually() try again.
 */
async function runInShell(command: string, folder: string): Promise<string> {
  const env = { ...process.env, HOME: application.home, GIT_TERMINAL_PROMPT: '0' };
  const { stdout } = await promisify(execFile)('sh', ['-c', command], { cwd: folder, env });
  return stdout.trim();
}

/**
 * Finds the first line of the documentation that matches, and replaces its sample values with
 * those of this test. For example, "proj_0123456789ab" becomes the id of the real project.
 */
async function readDocumentedCommand(
  start: RegExp,
  projectId: string,
  folder: string,
): Promise<string> {
  const instructions = await readFile(
    join(import.meta.dirname, '../docs/backups-and-removal.md'),
    'utf8',
  );
  const command = instructions.split('\n').find((line) => start.test(line)) ?? '';
  return command
    .replaceAll('~/.local/share/vostrel-cloud', cloud.folder)
    .replaceAll('proj_0123456789ab', projectId)
    .replaceAll('my_app', folder);
}

it('a new project is backed up after each prompt, and all of its states can be restored', async () => {
  onTestFailed(() => console.log(application.output));
  let page = await signIn(application, cloud);
  await page.getByRole('button', { name: 'Create new Project' }).first().click(WAIT);
  await page.getByRole('dialog').getByRole('textbox').fill('My App');
  await page.getByRole('button', { name: 'Create Project' }).click(WAIT);
  const projects = join(application.home, 'vostrel-projects');
  const folder = join(projects, 'my_app');
  await page.getByRole('heading', { name: 'What you want to build on My App' }).waitFor(WAIT);

  /**
   * Changes a file and sends a prompt. Then waits until Vostrel Git has received a backup of the file, and the window
   * shows that.
   */
  const backUp = async (text: string, shown: Page) => {
    await writeFile(join(folder, 'a.txt'), text);
    await sendPrompt(shown, `Hello ${text}`);
    // The fetch can succeed before the new backup has arrived, so it is repeated together with the
    // comparison. The plus sign allows git to overwrite refs/backup even if the new commit doesn't
    // descend from the old one.
    await eventually(async () => {
      await runInShell('git fetch --quiet origin +refs/vostrel/checkpoints:refs/backup', folder);
      expect(await runInShell('git show refs/backup:a.txt', folder)).toBe(text);
    });
    await shown.getByRole('button', { name: 'Backed up · just now' }).waitFor(WAIT);
  };
  await backUp('one', page);
  await application.stop();
  await application.resume();
  page = await application.page();
  const ada = 'git -c user.name=Ada -c user.email=ada@example.com';
  // Creates a commit with the same files as the latest backup and with that backup as its parent.
  // commit-tree prints the new hash and changes neither the branch nor the files.
  const state = await runInShell(
    `${ada} commit-tree -p refs/backup -m Two refs/backup^{tree}`,
    folder,
  );
  // Simulates a backup from the user's second computer.
  await runInShell(`git push --quiet origin ${state}:refs/vostrel/checkpoints`, folder);
  // The newest commit on the server isn't from this application, so the backup has to cope with a
  // ref that has moved in the meantime.
  await backUp('two', page);
  await runInShell('git fetch', folder);
  expect(await runInShell('git log --format=%s -1 origin/main', folder)).not.toBe('');

  const ask = await createCloudClient(cloud);
  const [project] = (await ask('GET', '/projects')) as unknown as Record<string, string>[];
  const modelSelection = { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID };
  const { id: conversationId } = await ask('POST', '/chat/conversations', {
    project_id: project?.id,
    checkout_binding_id: project?.checkout_binding_id,
    model_selection: modelSelection,
    permission_mode: 'full_access',
  });
  const message = 'write work.txt: done';
  const prompt = { conversationId, message, clientMessageId: 'unseen', modelSelection };
  // Sends the prompt through the bridge to a chat that was created in the cloud and isn't open in
  // the window. Its files have to be backed up nevertheless.
  await callBridge(page, 'sidecar.submitPrompt', prompt);
  await eventually(async () => {
    // Each chat has a ref of its own. Fetching it without a destination stores the commit in
    // FETCH_HEAD, which the next command reads.
    await runInShell(`git fetch --quiet origin refs/vostrel/chats/${conversationId}`, folder);
    expect(await runInShell('git show FETCH_HEAD:work.txt', folder)).toBe('done');
  });
  await page.getByRole('button', { name: 'Backed up · just now' }).waitFor(WAIT);
  await runInShell('git push --quiet origin HEAD:refs/heads/vostrel/proposed', folder);
  // Remembers the commit, so that the test can check whether the branch is restored along with the
  // files.
  const proposed = await runInShell('git rev-parse HEAD', folder);
  // Deletes the file, as a user might do by accident, so that the next backup doesn't contain it.
  await rm(join(folder, 'a.txt'));
  await sendPrompt(page, 'Hello again');
  await eventually(async () => {
    await runInShell('git fetch --quiet origin +refs/vostrel/checkpoints:refs/backup', folder);
    expect(await runInShell('git ls-tree --name-only refs/backup', folder)).not.toContain('a.txt');
  });
  // From here on, the server has the only copy of the project.
  await removeFolderWithRetries(folder);
  // Runs in the parent folder, because the command has to create the project's folder again.
  await runInShell(await readDocumentedCommand(/^mkdir /, String(project?.id), 'my_app'), projects);
  // Finds the latest commit that deleted the file. Its parent, written as ~1, is the last state
  // that still had the file, with the content "two".
  const deletion = await runInShell('git log -1 --format=%H --diff-filter=D -- a.txt', folder);
  await runInShell(`git reset --hard ${deletion}~1`, folder);
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('two');
  // The change from "one" to "two" appears in the patch as the removed line "-one", so the older
  // state has survived too.
  expect(await runInShell('git log -p --format= a.txt', folder)).toContain('-one');
  expect(await runInShell('git rev-parse vostrel/proposed', folder)).toBe(proposed);
  const chats = await runInShell(
    await readDocumentedCommand(/^git fetch /, String(project?.id), 'my_app'),
    folder,
  );
  expect(chats).toContain(`saved/${conversationId}`);
  expect(await runInShell(`git show saved/${conversationId}:work.txt`, folder)).toBe('done');
  // Checks that the chat can change files immediately after its project was restored.
  await sendPrompt(page, 'write b.txt: more');
  await page.getByText('1 file changed').waitFor(WAIT);
  await backUp('three', page);

  const settings = () => runInShell('git config --local --list', folder);
  // The cloud runs on this computer, so its address in the git settings shows that the folder is
  // connected to it. Removing the project has to delete that address but leave the folder, which
  // is opened again below.
  expect(await settings()).toContain('127.0.0.1');
  await page.getByRole('button', { name: 'Project options' }).click(WAIT);
  await page.getByRole('menuitem', { name: 'Remove' }).click(WAIT);
  await page.getByRole('button', { name: 'Remove' }).click(WAIT);
  await eventually(async () => expect(await settings()).not.toContain('127.0.0.1'));
  // Has to be in place before the menu item is clicked, because that click opens the folder
  // dialog.
  const chooser = await FolderChooser.install(application.home);
  await page
    .getByRole('button', { name: /^(New project|Open Project)/ })
    .first()
    .click(WAIT);
  await page.getByRole('menuitem', { name: 'Open existing folder' }).click(WAIT);
  await chooser.opened();
  await chooser.choose(folder);
  await page.getByRole('button', { name: 'Onboard Project' }).click(WAIT);
  await page.getByRole('button', { name: 'Backed up · just now' }).waitFor(WAIT);
  expect(await runInShell('git ls-remote origin refs/vostrel/checkpoints', folder)).not.toBe('');
  // Needs no expectation, because runInShell() throws if the command fails. Without arguments, git
  // pull works only if the current branch knows which remote branch it follows.
  await runInShell('git pull', folder);
});
