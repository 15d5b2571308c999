/*
 * Runs a host and a collaborator as two applications on the same cloud service, and checks that
 * the collaborator can work with files that are on the host's computer. The hook prepares a new
 * host with a Git repository for each test. The first test calls the API clients inside the
 * collaborator's page and compares their results with the chat's folder on disk. The second one
 * makes changes on the host's side and waits for them to appear in the collaborator's window.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git/run-git-fixture';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { TestApplication } from './application-fixture';
import { WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { loadClients } from './window-clients';
import { WorkingApplication } from './working-application';

let host: WorkingApplication;

beforeEach(async () => {
  // Both tests commit in the folder of a chat, and Git needs an identity for that.
  host = await WorkingApplication.start(async (folder) => {
    await makeRepository(folder);
    await setGitIdentity(folder);
  });
});
afterEach(() => host.stop());

it("a collaborator's chat works on the host's computer, without the host's uncommitted changes", async () => {
  const { cloud, project, checkout } = host;
  await writeFile(join(project, 'private.txt'), 'not for others');
  // With `--branch`, the comparison at the end notices a switched branch as well as changed files.
  // `private.txt` is already part of this state, as an untracked file.
  const before = await runGit(['status', '--porcelain', '--branch'], project);

  const guest = await host.addCollaborator();
  const other = await TestApplication.start(cloud.address);
  onTestFinished(() => other.remove());
  const page = await signIn(other, cloud, 'collaborator');
  await loadClients(page);
  const { user } = (await guest('GET', '/auth/me')) as unknown as { user: { id: string } };
  // This is JSON text because it becomes part of the code below, where it reads as an object
  // literal.
  const model = JSON.stringify({ provider: 'openrouter', model_id: REHEARSAL_MODEL_ID });
  // The code runs in the collaborator's page, where `clients` exists after `loadClients`. It can't
  // use variables of the test, so their values are inserted as JSON. The workspace is prepared
  // before the prompt is sent, and a failure there is thrown so that it reaches the test.
  const chat = await page.evaluate<string>(`(async () => {
    const { cloudApi: api, hostOperationClient: desk } = clients;
    const { id } = await api.createConversation({
      project_id: ${JSON.stringify(checkout.id)}, permission_mode: 'full_access', model_selection: ${model},
    });
    const prepared = await desk.provisionOwnerHostedWorkspace(id);
    if (!prepared.success) throw new Error(prepared.error);
    await api.submitCollaboratorPrompt({
      command_id: 'one', conversation_id: id, author_id: ${JSON.stringify(user.id)},
      kind: 'send', content: 'write guest.txt: hello', metadata: { model_selection: ${model} },
    });
    return id;
  })()`);

  // The host has to allow the collaborator's command, because it runs on the host's computer.
  await host.allowOnce();
  const folder = await host.getChatFolder(chat);
  expect(folder).not.toBe(project);
  // Rejects as long as the file doesn't exist, which `waitFor` treats like a failed expectation
  // and tries again.
  const written = () => readFile(join(folder, 'guest.txt'), 'utf8');
  await vi.waitFor(async () => expect(await written()).toBe('hello\n'), WAIT);
  // Reads the list and the diff before committing, because the file is no longer an uncommitted
  // change afterwards.
  const work = await page.evaluate(`(async () => {
    const desk = clients.hostOperationClient;
    const id = ${JSON.stringify(chat)};
    const { files } = await desk.readGitDiffList(id);
    const { diff } = await desk.readGitDiff(id);
    const { hasCommitted } = await desk.runGitAction(id, { operation: 'commit', commitMessage: 'From afar' });
    return { files, isRead: diff.includes('+hello'), hasCommitted };
  })()`);
  const files = [{ path: 'guest.txt', status: 'untracked' }];
  expect(work).toEqual({ files, isRead: true, hasCommitted: true });
  // Looks at the host's disk, to confirm that the commit was made in the chat's folder and not
  // merely reported.
  expect(await runGit(['log', '-1', '--format=%s'], folder)).toBe('From afar');
  expect(await readdir(folder)).not.toContain('private.txt');
  expect(await runGit(['status', '--porcelain', '--branch'], project)).toBe(before);
  // The log must contain neither credentials nor the content of files and prompts.
  expect(host.application.output).not.toMatch(/eyJ[\w-]+\.[\w-]+\.|NKEY SEED|hello|From afar/);
});

it('a collaborator sees deployments and changed files without reloading', async () => {
  const { cloud, page } = host;
  const chat = await host.newChat();
  await showChat(page, chat);
  await sendPrompt(page, 'write index.html: <title>Hello</title>');
  // Waits until the agent has finished the file, so that the collaborator joins a chat that
  // already has a change.
  await page.getByText('1 file changed').waitFor(WAIT);
  await host.addCollaborator();
  const other = await TestApplication.start(cloud.address);
  onTestFinished(() => other.remove());
  const member = await signIn(other, cloud, 'collaborator');
  await member.getByRole('button', { name: 'Account menu' }).waitFor(WAIT);
  await showChat(member, chat);
  await member.getByRole('button', { name: 'Open side panel' }).click(WAIT);
  await member.getByRole('button', { name: /^Changes / }).click(WAIT);
  await member.getByRole('button', { name: /^index.html Untracked/ }).waitFor(WAIT);

  // Publishing leaves no uncommitted changes. The collaborator's window has to show this by
  // itself, although it showed `index.html` as untracked before.
  await page.getByRole('button', { name: 'Publish current workspace' }).click(WAIT);
  await page.getByRole('dialog').getByRole('button', { name: 'Publish' }).click(WAIT);
  // The host opens another chat. The collaborator must still receive updates of the first chat.
  await page.keyboard.press('Control+n');
  await member.getByText('No changes yet').waitFor(WAIT);

  await member.getByText('index.html', { exact: true }).last().click(WAIT);
  await member.getByText('<title>Hello</title>', { exact: true }).waitFor(WAIT);
  const folder = await host.getChatFolder(chat);
  // Changes the file outside the application. `commit -a` includes tracked files only, so this
  // step depends on the publishing above, after which `index.html` is no longer untracked.
  await writeFile(join(folder, 'index.html'), '<title>By hand</title>\n');
  await runGit(['commit', '-qam', 'By hand'], folder);
  await member.getByText('<title>By hand</title>', { exact: true }).waitFor(WAIT);
  // The agent replaces one word: `<title>By hand</title>` becomes `<title>By agent</title>`. This
  // time the change stays uncommitted, and the collaborator has to see it too.
  await host.submit(chat, 'edit index.html: hand => agent');
  await member.getByText('<title>By agent</title>', { exact: true }).waitFor(WAIT);
});
