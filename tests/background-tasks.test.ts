/*
 * Follows background commands and a subagent through the side panel, from running to stopped or
 * finished, and checks that the agent receives their results. The commands wait for files that the
 * test creates in the chat's folder, so the test decides when each one moves on. At the end, the
 * runtime is killed to see that neither a command nor its entry in the panel is left running.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let chat: string;

beforeEach(async () => {
  working = await WorkingApplication.start(async (project) => {
    await writeFile(join(project, 'zoo.txt'), 'one zebra\n');
  });
  chat = await working.newChat();
  await showChat(working.page, chat);
});
afterEach(() => working.stop());

it('the side panel shows background tasks and subagents while they run, and the agent continues with their results', async () => {
  const { page } = working;
  const panel = page.locator('.right-rail__slot');
  const open = (name: string) => panel.getByRole('button', { name: `${name}. Open details` });
  // Prints "GET /1", waits for a file named "asked", prints "GET /2" and then stays alive. The
  // second line can therefore only appear after the panel already shows the first, which proves
  // that the output is updated live.
  const server =
    'n=1; echo GET /$n; until [ -e asked ]; do sleep 0.1; done; echo GET /$((n+1)); sleep 6543';
  // Waits for a file named "go", so that the subagent is still working while the test examines the
  // panel.
  const search = 'until [ -e go ]; do sleep 0.1; done; grep -rn zebra .';
  await sendPrompt(page, `start ${server}\ndelegate Find zebras: run ${search}`);

  const activity = '1 Subagent working · 1 Background Task running';
  await page.getByRole('button', { name: `Open side panel. ${activity}` }).click(WAIT);
  await panel.getByRole('button', { name: /^Background Agents/ }).click();
  await panel.getByRole('img', { name: '2 working agents' }).waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  // The name of the button contains the state, so finding it also checks that the command is shown
  // as running.
  await open(`${server}, Running`).click();
  await panel.getByText('GET /1').waitFor(WAIT);
  await writeFile(join(await working.getChatFolder(chat), 'asked'), '');
  await panel.getByText('GET /1 GET /2').waitFor(WAIT);
  await panel.getByRole('button', { name: `Stop ${server}` }).click();
  await panel.getByText('Stopped', { exact: true }).waitFor(WAIT);
  // It isn't enough that the panel says "Stopped"; the process has to be gone as well.
  await eventually(async () => expect(await working.application.running('sleep 6543')).toEqual([]));

  await panel.getByRole('button', { name: 'Back to background agents' }).click();
  await open('Find zebras, Running').click();
  const agent = panel.getByRole('region', { name: 'Find zebras read-only chat' });
  await agent
    .getByText(/until \[ -e go \]/)
    .first()
    .waitFor(WAIT);
  await writeFile(join(await working.getChatFolder(chat), 'go'), '');
  await agent.getByText('./zoo.txt:1:one zebra').waitFor(WAIT);
  const transcript = page.getByRole('region', { name: 'Conversation' });
  // The result has to reach the main conversation too, not just the subagent's own view.
  await transcript.getByText('The other agent has finished its task.').waitFor(WAIT);
  await transcript.getByText('./zoo.txt:1:one zebra').waitFor(WAIT);
  await panel.getByRole('img', { name: /working agents/ }).waitFor({ state: 'detached', ...WAIT });

  await sendPrompt(page, 'start sleep 5432');
  await panel.getByRole('button', { name: 'Back to background agents' }).click();
  await open('sleep 5432, Running').waitFor(WAIT);
  // SIGKILL leaves the runtime no time to end its commands or report anything, so the rest of the
  // application has to do both.
  process.kill(await working.findRuntimeProcess(), 'SIGKILL');
  await open('sleep 5432, Stopped').waitFor(WAIT);
  await eventually(async () => expect(await working.application.running('sleep 5432')).toEqual([]));
});
