/*
 * Takes the work of one chat through publishing, a second version and removal, in a single test
 * against a freshly started application. After the clicks in the side panel, the result is checked
 * from outside as well: by requesting the address, reading files on disk or asking git. The steps
 * build on each other, because the address read after the first publish is requested again after
 * the second one and after the removal. The chat's identifier, taken from the page's address,
 * leads to its folder and its browser tabs.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { BrowserWorkspaceStateSnapshot } from '../app/features/browser-workspace/contract/browser-workspace';
import { requestLikeBrowser } from '../local/cloud/deployments/deployment-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { chooseInAccountMenu } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

const run = promisify(execFile);

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.startInRepository();
});
afterEach(() => working.stop());

it('the work of a chat can be published, updated at the same address, and unpublished', async () => {
  const { page, project } = working;
  const panel = page.locator('.right-rail__slot');
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click(WAIT);
  await sendPrompt(page, 'write index.html: <title>Hello</title>Welcome');
  await page.getByText('1 file changed').waitFor(WAIT);

  await press('Publish current workspace');
  const question = page.getByRole('dialog', { name: 'Publish Shop?' });
  await question.getByText('Your changes will be merged into main.').waitFor(WAIT);
  await question.getByRole('button', { name: 'Publish' }).click(WAIT);
  const address = panel.locator('.published-address__url');
  await address.waitFor(WAIT);
  const url = await address.innerText();
  // The port differs between runs, so the pattern fixes only the host and requires some port. The
  // exact string stays in url, to prove later that the second version kept the address.
  expect(url).toMatch(/^http:\/\/shop\.localhost:\d+$/);
  expect((await requestLikeBrowser(url)).text).toBe('<title>Hello</title>Welcome\n');
  // The address can appear before the merge has reached the project folder, so the file is polled
  // and not read once.
  await eventually(async () =>
    expect(await readFile(join(project, 'index.html'), 'utf8')).toBe(
      '<title>Hello</title>Welcome\n',
    ),
  );
  expect(await findSeriousAccessibilityProblems(page, '.right-rail__slot')).toEqual([]);

  const chat = String(new URL(page.url()).pathname.split('/').at(-1));
  const titles = async () => {
    const { state } = await working.call<{ state: BrowserWorkspaceStateSnapshot }>(
      'browserWorkspace.resolveForConversation',
      { conversationId: chat },
    );
    return state.tabs.map(({ title }) => title);
  };
  await press('Open preview');
  await eventually(async () => expect(await titles()).toEqual(['Hello']));
  await panel.getByRole('tab', { name: 'Publish', exact: true }).click(WAIT);

  await sendPrompt(page, 'edit index.html: Hello => Good day');
  // The edit must be on disk in the chat's folder before publishing. Otherwise, the new version
  // could be made from the old text.
  await eventually(async () => {
    const folder = await working.getChatFolder(chat);
    expect(await readFile(join(folder, 'index.html'), 'utf8')).toBe(
      '<title>Good day</title>Welcome\n',
    );
  });
  await press('Publish new version');
  await page.getByRole('dialog').getByRole('button', { name: 'Publish' }).click(WAIT);
  // The address already answers with the first version, so a single request could still get
  // "Hello". Polling waits for the switch.
  await eventually(async () =>
    expect((await requestLikeBrowser(url)).text).toBe('<title>Good day</title>Welcome\n'),
  );
  expect(await address.innerText()).toBe(url);
  await panel.getByRole('tab', { name: 'Published' }).click(WAIT);
  await eventually(async () => expect(await titles()).toEqual(['Good day']));
  await panel.getByRole('tab', { name: 'Publish', exact: true }).click(WAIT);

  // Waits until the panel knows that no deployment is running any more.
  await panel.getByText('Unpublished').waitFor(WAIT);
  await press('Delete published app');
  await press('Unpublish');
  await address.waitFor({ state: 'detached', ...WAIT });
  expect(await requestLikeBrowser(url)).toMatchObject({ status: 404 });

  // Git reads its configuration from the application's home folder. With GIT_TERMINAL_PROMPT set
  // to 0, it fails when credentials are missing, where it would otherwise wait for input.
  const env = { ...process.env, HOME: working.application.home, GIT_TERMINAL_PROMPT: '0' };
  // With --exit-code, git ends with an error if origin has no main branch, and run then rejects.
  // Looking before the logout and after the new sign-in shows that access to the remote outlasts
  // the change of session.
  const look = () =>
    run('git', ['ls-remote', '--exit-code', 'origin', 'main'], { cwd: project, env });
  await look();
  await chooseInAccountMenu(page, 'Logout');
  await signIn(working.application, working.cloud);
  await page.getByRole('button', { name: 'Account menu' }).waitFor(WAIT);
  await look();
});
