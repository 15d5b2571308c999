/*
 * Follows one chat through the life of a preview: an agent starts a small Vite shop, the user
 * enters a secret, and an approved shell command replaces the first recipe. Logging out, killing
 * the application and stopping it must each end the server. The shop prints its `.env`, so the
 * secret really reaches the server's output, and the test then looks for it in the page and in the
 * application's files. The steps build on each other and can't be reordered.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { commitFile, makeRepository } from '../app/features/project-source/main/project-fixture';
import { findFreePort } from '../base/node/free-port';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { openDisplay } from './display.mjs';
import { eventually, WAIT } from './eventually';
import { findProcesses } from './find-processes';
import { FolderChooser } from './folder-chooser';
import { canRunAsOtherUser, requestAsOtherUser } from './requests-as-other-user';
import { sendPrompt } from './send-prompt';
import { chooseInAccountMenu, showChat } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { WorkingApplication } from './working-application';

/**
 * This path is part of each server's command line, which is how `servers` finds them.
 */
const VITE = join(import.meta.dirname, '../node_modules/vite/bin/vite.js');
/**
 * The spaces matter: the value has to be quoted in `.env`, and the quotes are still there around
 * the redacted text in the chat.
 */
const SECRET = 'k3y of the shop';

/**
 * A Vite configuration that prints the content of `.env`. The test checks that the chat doesn't show the secret key in
 * this output.
 */
const SETTINGS = `import { readFileSync } from 'node:fs';
let key = '';
try { key = readFileSync('.env', 'utf8'); } catch {}
console.log('With', key || 'nothing');
export default { cacheDir: '.cache' };
`;

/**
 * Git ignores `.env` and `.cache`, so neither the secret nor Vite's cache appears as a change to
 * the project.
 */
async function makeShop(folder: string): Promise<void> {
  await makeRepository(folder);
  await writeFile(join(folder, '.gitignore'), '.env\n.cache\n');
  await writeFile(join(folder, 'vite.config.mjs'), SETTINGS);
  await commitFile(folder, 'index.html', '<title>Shop</title><h1>A shop</h1>');
}

let closeDisplay: () => void;
let working: WorkingApplication;

beforeEach(async () => {
  // The display must be open first, because the application receives `DISPLAY` when it starts.
  closeDisplay = await openDisplay();
  working = await WorkingApplication.start(makeShop, { DISPLAY: process.env.DISPLAY ?? '' });
});
afterEach(async () => {
  await working.stop();
  closeDisplay();
});

/** Returns the application's processes and all that they have started. */
const processes = () => findProcesses(`HOME=${working.application.home}`, 'environ');
/**
 * Counts only Vite servers, whereas `processes` finds everything that inherited the application's
 * `HOME`.
 */
const servers = () => working.application.running(VITE);

it("an agent can preview the project's app next to the chat without seeing the secret key that the user has entered for the app", async () => {
  const { application, project } = working;
  const chat = await working.newChat();
  // Reads `working.page` anew on each call. The test calls it again after signing in and after the
  // restart, so that it doesn't go on with an earlier page.
  const open = async () => {
    await showChat(working.page, chat);
    return working.page;
  };
  let page = await open();
  const use = (tool: string, input: object = {}) => `use ${tool} ${JSON.stringify(input)}`;
  // The port stays the same throughout, since the recipe, the shell command and the expected
  // address all contain it.
  const port = await findFreePort();
  const recipe = {
    cwd: project,
    command: process.execPath,
    args: [VITE, '--port', String(port)],
    expected_url: `http://localhost:${port}/`,
    readiness_timeout_ms: 100_000,
  };
  // Two tool calls in one prompt, one per line. The recipe must be configured before it can run.
  await sendPrompt(page, [use('preview_configure', recipe), use('preview_run')].join('\n'));
  const panel = page.locator('.right-rail__slot');
  await panel.getByRole('tab', { name: 'Shop', exact: true, selected: true }).waitFor(WAIT);
  await page.getByRole('group', { name: 'Preview available' }).waitFor(WAIT);
  expect(await servers()).toHaveLength(1);
  // Another user of the same computer must not reach the preview: the connection is reset. The
  // check is skipped where the test can't act as another user.
  if (canRunAsOtherUser) expect(await requestAsOtherUser(recipe.expected_url)).toBe('ECONNRESET');

  // The tab's title changes without another `preview_run`, so the running server must be serving
  // the edited file.
  await sendPrompt(page, 'edit index.html: <title>Shop => <title>Store');
  await panel.getByRole('tab', { name: 'Store', exact: true }).waitFor(WAIT);
  // The chat works in a folder of its own, which is why the values are expected in two `.env`
  // files below.
  const folder = await working.getChatFolder(chat);
  expect(folder).not.toBe(project);

  const vars = [{ name: 'KEY', description: 'Opens the till', required: true }];
  await sendPrompt(page, use('request_env_values', { env_file_path: '.env', vars }));
  const card = page.locator('.env-var-request-card');
  await card.getByLabel('KEY', { exact: true }).fill(SECRET, WAIT);
  expect(await findSeriousAccessibilityProblems(page, '.env-var-request-card')).toEqual([]);
  await card.getByRole('button', { name: 'Save Values' }).click();
  await page.getByText('Env values written for: KEY; skipped: none').waitFor(WAIT);
  for (const place of [folder, project]) {
    expect(await readFile(join(place, '.env'), 'utf8')).toBe(`KEY="${SECRET}"\n`);
  }

  const browser = (operation: string, request: object) =>
    working.call(`browserWorkspace.${operation}`, request);
  const { workspaceId } = await browser('resolveForConversation', { conversationId: chat });
  // `setsid` moves the server into a session of its own, so ending only the shell's process group
  // would miss it. `--wait` keeps the shell alive as long as the server. The echoed words show
  // later that the command went through a shell.
  const command = `echo By a shell; setsid --wait "${process.execPath}" "${VITE}" --port ${port}`;
  const chooser = await FolderChooser.install(application.home);
  // Requests the user's approval, without which a preview can't run a shell command.
  const asked = browser('requestShellApproval', { workspaceId, cwd: folder, command });
  // `asked` stays pending until the dialog is answered, so awaiting it before this point would
  // hang.
  expect(await chooser.opened()).toBe('Approve preview shell command');
  await chooser.choose('yes');
  const config = {
    version: 1,
    cwd: folder,
    command: '',
    args: [],
    shell: { enabled: true, command },
    expectedUrl: recipe.expected_url,
    readinessCheck: { type: 'http', timeoutMs: recipe.readiness_timeout_ms },
  };
  const update = { workspaceId, config, shellApprovalToken: (await asked).approvalToken };
  const other = { ...config, shell: { enabled: true, command: 'echo Another' } };
  // The approval holds only for the exact command that the user saw. The refused attempt doesn't
  // use up the token, which still works for its own command below.
  expect(await browser('updatePreviewConfig', { ...update, config: other })).toMatchObject({
    error: 'Preview shell command approval does not match the current command.',
  });
  expect(await browser('updatePreviewConfig', update)).toMatchObject({ success: true });

  await sendPrompt(page, use('preview_run'));
  // The chat shows the output as JSON, so the pattern expects a backslash before each quote.
  await eventually(async () =>
    expect(await page.locator('.answer-stream').last().innerText()).toMatch(
      /By a shell.*KEY=\\"\[REDACTED\]\\"/,
    ),
  );
  // The HTML also includes attributes and hidden elements, which `innerText` could miss.
  expect(await page.locator('body').innerHTML()).not.toContain(SECRET);

  await chooseInAccountMenu(page, 'Logout');
  await eventually(async () => expect(await servers()).toEqual([]));
  await signIn(application, working.cloud);
  await working.isReady();
  page = await open();
  // Runs without a new recipe or approval, so both must have outlasted the logout. The run after
  // the restart relies on the same.
  await sendPrompt(page, use('preview_run'));
  await eventually(async () => expect(await servers()).not.toEqual([]));

  // Kills the application, which then can't stop its server itself. The server must end nevertheless.
  await application.kill();
  await eventually(async () => expect(await servers()).toEqual([]));
  await working.restart();
  page = await open();
  await sendPrompt(page, use('preview_run'));
  await page
    .locator('.right-rail__slot')
    .getByRole('tab', { name: 'Store', exact: true })
    .waitFor(WAIT);

  // After a regular stop nothing at all may remain, not just no server.
  await application.stop();
  await eventually(async () => expect(await processes()).toEqual([]));
  // Only the two `.env` files may contain the secret, so a copy in a log or a database would fail
  // the test. Both lists are sorted because the order of the files doesn't matter.
  const files = [...(await application.files())].filter(([, content]) => content.includes(SECRET));
  expect(files.map(([path]) => path).sort()).toEqual(
    [join(folder, '.env'), join(project, '.env')].sort(),
  );
});
