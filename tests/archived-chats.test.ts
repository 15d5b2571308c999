/*
 * Checks that archiving a chat ends the commands it has started, whether the user archives it in
 * the window or it happens elsewhere while the application is paused. Each test gets a new
 * application from the hook, gives it work through prompts, and then searches the computer's
 * processes for the commands. The unusual durations, such as 4321, distinguish these sleep
 * commands from other processes.
 */
import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { succeeds } from '../base/common/succeeds';
import { findFreePort } from '../base/node/free-port';
import { eventually, WAIT } from './eventually';
import { signalIfAlive } from './find-processes';
import { sendPrompt } from './send-prompt';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
beforeEach(async () => {
  working = await WorkingApplication.startInRepository();
});
afterEach(() => working.stop());

/** Selects "Archive chat", and answers the dialog that appears because a command is still running. */
async function askToArchive(answer: 'Archive' | 'Cancel'): Promise<void> {
  const { page } = working;
  await page.getByRole('button', { name: 'Chat actions' }).click(WAIT);
  await page.getByRole('menuitem', { name: 'Archive chat' }).click(WAIT);
  const question = page.getByRole('dialog', { name: 'Archive 1 chat?' });
  await question.getByRole('button', { name: answer }).click(WAIT);
}

it('archiving a chat ends all its commands, and a new prompt restores it with its queued messages', async () => {
  const { page } = working;
  const press = (name: string | RegExp) => page.getByRole('button', { name }).first().click(WAIT);
  const running = async () => {
    const { application } = working;
    const found = ['sleep 4321', 'sleep 4322'].map((command) => application.running(command));
    return (await Promise.all(found)).map((ids) => ids.length > 0);
  };
  // After "start", the command continues in the background while the turn ends, which "Worked for"
  // shows. "run" keeps the chat busy instead, so the third prompt has to wait in the queue.
  await sendPrompt(page, 'start sleep 4321');
  await page.getByText(/^Worked for/).waitFor(WAIT);
  await sendPrompt(page, 'run sleep 4322');
  await eventually(async () => expect(await running()).toEqual([true, true]));
  await sendPrompt(page, 'write later.txt: Good day');
  await page.getByText('1 Queued message').waitFor(WAIT);
  // The last part of the page's path is the id of the chat.
  const chat = String(new URL(page.url()).pathname.split('/').at(-1));

  await askToArchive('Archive');
  await eventually(async () => expect(await running()).toEqual([false, false]));
  // Asks the cloud for the chat's state, so the test doesn't depend on what the window shows.
  const control = async () => {
    const projection = await working.ask('GET', `/agents/conversation-actors/${chat}/projection`);
    return projection.control as unknown as { phase: string; pending_command_ids: string[] };
  };
  // The array matches exactly one id, so the queued message must neither run nor get lost when the
  // chat is archived.
  await eventually(async () =>
    expect(await control()).toMatchObject({
      phase: 'blocked',
      pending_command_ids: [expect.any(String)],
    }),
  );

  await page.keyboard.press('Control+g');
  // Typing has to wait for the focus, or else the first letters could go to another element.
  await page.locator(':focus[aria-label="Search projects and chats"]').waitFor(WAIT);
  // Searches for words from the chat's first prompt.
  await page.keyboard.type('sleep 4321');
  await press(/Archived · Updated/);
  await page.getByText('1 Queued message').waitFor(WAIT);
  await sendPrompt(page, 'list .');
  // Only the queued message asks for later.txt, so the file shows that this message has run after
  // the chat was restored.
  await eventually(async () => access(join(await working.getChatFolder(chat), 'later.txt')));
  await page.getByRole('listitem').getByText('start sleep 4321').waitFor(WAIT);
});

it("a chat's commands and preview end if it was archived elsewhere while this computer was asleep", async () => {
  const { application, cloud, page } = working;
  await sendPrompt(page, 'start sleep 4323');
  await page.getByText(/^Worked for/).waitFor(WAIT);
  // Cancelling must leave the command running, which the check before the pause confirms.
  await askToArchive('Cancel');
  const chat = String(new URL(page.url()).pathname.split('/').at(-1));
  const cwd = await working.getChatFolder(chat);
  // A minimal web server that answers each request with an empty response. It takes its port from
  // the first argument after the script's name.
  const server = "require('node:http').createServer((_, r) => r.end()).listen(process.argv[2])";
  await writeFile(join(cwd, 'server.cjs'), server);
  const port = String(await findFreePort());
  const recipe = {
    cwd,
    command: process.execPath,
    args: ['server.cjs', port],
    expected_url: `http://127.0.0.1:${port}/`,
    readiness_timeout_ms: 100_000,
  };
  await sendPrompt(page, `use preview_configure ${JSON.stringify(recipe)}\nuse preview_run {}`);
  // The first value stands for the preview and the second for the command. Both have to be true
  // before the pause, so that their end afterwards means something.
  const running = async () => [
    await succeeds(fetch(recipe.expected_url)),
    (await application.running('sleep 4323')).length > 0,
  ];
  await eventually(async () => expect(await running()).toEqual([true, true]));

  // Keeps the list from before the pause, so that exactly the same processes are continued later.
  const asleep = await application.processes();
  // Pauses the processes, as if the computer were asleep. Some of them, such as git, may have ended already.
  for (const id of asleep) signalIfAlive(id, 'SIGSTOP');
  // The restart closes all connections, so the application misses the following event.
  await cloud.interrupt();
  await cloud.resume();
  // The paused application can't react to this change. It has to discover it after waking, because
  // the event isn't delivered over the closed connections.
  await working.ask('PATCH', `/chat/conversations/${chat}`, { status: 'archived' });
  for (const id of asleep) signalIfAlive(id, 'SIGCONT');
  await eventually(async () => expect(await running()).toEqual([false, false]));
});
