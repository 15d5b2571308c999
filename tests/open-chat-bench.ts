/**
 * Part of `npm run bench:chat`. Opens a chat with 200 turns while a list of 4,800 changed files is shown next to it.
 * Prints open-chat-longest-block, the longest time that the window's main thread was blocked: first the elapsed time,
 * and then the thread's CPU time.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { it, onTestFinished } from 'vitest';
import {
  makeRepository,
  setGitIdentity,
} from '../app/features/project-source/main/project-fixture';
import { runGit } from '../base/node/git';
import { connectSimulatedAgentRuntime } from '../local/cloud/test-clients';
import { WAIT } from './eventually';
import { makeFiles } from './large-project';
import { addTurns } from './long-chat';
import { longestTask, medianOf, print } from './main-thread.mjs';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

const TURNS = 200;
const FOLDERS = 40;
const FILES_OF_FOLDER = 120;
const ROUNDS = 9;

async function changeManyFiles(project: string): Promise<void> {
  await makeRepository(project);
  await setGitIdentity(project);
  const folders = Array.from({ length: FOLDERS }, (_, number) => join(project, `area-${number}`));
  for (const folder of folders) await makeFiles(folder, FILES_OF_FOLDER);
  await runGit(['add', '.'], project, { timeoutMs: 60_000 });
  await runGit(['commit', '-qm', 'All'], project, { timeoutMs: 60_000 });
  for (const folder of folders) {
    const names = Array.from({ length: FILES_OF_FOLDER }, (_, number) => `${number}.ts`);
    await Promise.all(names.map((name) => writeFile(join(folder, name), 'changed')));
  }
}

/** Creates the chats with a simulated agent runtime, while the application isn't running. */
async function makeChats(working: WorkingApplication, originRuntimeId: string) {
  const { ask, cloud } = working;
  const { access_token } = await ask('POST', '/auth/dev-login', { profile: 'host' });
  const runtime = await connectSimulatedAgentRuntime(
    cloud.address,
    String(access_token),
    originRuntimeId,
  );
  const makeChat = async (turns: number) => {
    const chat = await working.newChat();
    await addTurns(ask, runtime, chat, { count: turns });
    return chat;
  };
  const chats = { long: await makeChat(TURNS), short: await makeChat(1) };
  runtime.close();
  return chats;
}

it('measures how long the window is blocked while a long chat opens next to many changed files', async () => {
  const working = await WorkingApplication.start(changeManyFiles);
  onTestFinished(() => working.stop());
  const identity = await working.call<{ origin_runtime_id: string }>('getDeviceIdentity');
  await working.application.stop();
  const { long, short } = await makeChats(working, identity.origin_runtime_id);
  await working.restart();
  const { page } = working;

  async function open(chat: string): Promise<void> {
    await showChat(page, chat);
    const scroller = '.chat-thread-scroll[data-viewport-ready="true"]';
    await page.locator(`${scroller} .chat-message-row--user`).first().waitFor(WAIT);
    // Waits for the work that the page does after it has displayed the chat. The measurement includes this work.
    await delay(2000);
  }

  for (const chat of [long, short]) {
    await open(chat);
    await page.getByRole('button', { name: 'Open side panel' }).click(WAIT);
    const panel = page.locator('.right-rail__slot');
    await panel.getByRole('button', { name: /^Changes/ }).click(WAIT);
    await panel.locator('.changed-file').first().waitFor(WAIT);
  }
  const rounds = [];
  for (let round = 0; round < ROUNDS; round++) {
    rounds.push(await longestTask(page, () => open(long)));
    await open(short);
  }
  print('open-chat-longest-block', medianOf(rounds));
});
