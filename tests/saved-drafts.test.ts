import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page, Route } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;

beforeEach(async () => {
  working = await WorkingApplication.start(makeRepository);
});
afterEach(() => working.stop());

const field = (page = working.page) => page.getByRole('textbox', { name: 'Message' });
const shows = (text: string, page?: Page) =>
  eventually(async () => expect((await field(page).innerText()).trim()).toBe(text));

async function openChat(id: string | null): Promise<void> {
  await working.page.evaluate(`
    history.pushState(null, '', '${id ? `/chat/${id}` : '/'}');
    dispatchEvent(new PopStateEvent('popstate'));
  `);
  await working.page.locator('.prompt-markdown-editor').waitFor(WAIT);
}

/** Returns the paths of the application's files that contain the given text. */
async function holdersOf(words: string): Promise<string[]> {
  const files = await working.application.files();
  return [...files].flatMap(([path, text]) => (text.includes(words) ? [path] : []));
}

async function savedTexts(): Promise<string> {
  const folder = join(working.application.userDataFolder, 'kept-texts');
  const names = await readdir(folder);
  return (await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')))).join();
}

/** Types a text with a pause after each letter. */
async function type(text: string, delay = 0): Promise<void> {
  await field().click(WAIT);
  await working.page.keyboard.type(text, { delay });
}

it('a power failure loses only the last words of a draft, and quitting loses nothing', async () => {
  await openChat(await working.newChat());
  await field().click(WAIT);
  let text = '';
  const write = async (word: string) => {
    text += `${word} `;
    await working.page.keyboard.type(`${word} `, { delay: 40 });
  };
  for (const mark of ['early', 'late']) {
    await write(mark);
    await eventually(async () => {
      await write('more');
      expect(await savedTexts()).toContain(mark);
    });
  }
  await working.application.simulatePowerFailure();
  await working.restart();
  await eventually(async () => expect(await field().innerText()).toContain('late'));
  expect(text.startsWith((await field().innerText()).trim())).toBe(true);

  await openChat(null);
  await type('The first prompt');
  const opened = working.page.waitForEvent('load');
  await working.page.evaluate('void setTimeout(() => location.reload())');
  await opened;
  await shows('The first prompt');
  await field().press('Control+End');
  await working.page.keyboard.type(' is the longest');
  await working.application.stop();
  await working.restart();
  await shows('The first prompt is the longest');
});

it("the user is told when drafts can't be saved, and the draft of a deleted chat is removed from all files", async () => {
  const folder = join(working.application.userDataFolder, 'kept-texts');
  await removeFolderWithRetries(folder);
  await writeFile(folder, 'As good as a full disk');
  await openChat(await working.newChat());
  await type('Stays');
  const notice = working.page.getByText('Drafts aren’t being saved.');
  await notice.waitFor(WAIT);
  await shows('Stays');
  await rm(folder);
  await notice.waitFor({ state: 'detached', ...WAIT });

  await openChat(await working.newChat());
  await type('A plan that nobody may read');
  const holders = () => holdersOf('nobody may read');
  await eventually(async () => expect(await holders()).toHaveLength(1));
  await working.page.getByRole('button', { name: 'Chat actions' }).click(WAIT);
  await working.page.getByRole('menuitem', { name: 'Remove chat' }).click(WAIT);
  await working.page.getByRole('button', { name: 'Remove' }).click(WAIT);
  await eventually(async () => expect(await holders()).toEqual([]));
});

it("a chat's first prompt is restored after a power failure, and sent only once", async () => {
  const { application, cloud } = working;
  await openChat(null);
  await working.page.locator('input[type=file]').setInputFiles({
    name: 'notes.txt',
    mimeType: 'text/plain',
    buffer: Buffer.from('A note'),
  });
  const late = { kind: 'late', milliseconds: 600_000, method: 'POST' } as const;
  await cloud.addFault({ ...late, path: '/chat/conversations' });
  await sendPrompt(working.page, 'Here are my notes');
  await shows('');
  const isKept = expect.arrayContaining([expect.stringContaining('kept-texts')]);
  await eventually(async () => expect(await holdersOf('Here are my notes')).toEqual(isKept));
  await eventually(async () => expect(await holdersOf('A note')).toHaveLength(1));
  await application.simulatePowerFailure();
  await cloud.clearFaults();
  await working.restart();

  await shows('Here are my notes');
  await working.page.getByText('notes.txt').first().waitFor(WAIT);
  await working.page.getByRole('button', { name: 'Send message' }).click(WAIT);
  await working.page.getByText('I am the built-in rehearsal model').waitFor(WAIT);
  const { conversations } = await working.ask(
    'GET',
    `/chat/conversations?project_id=${working.checkout.id}`,
  );
  expect(conversations).toHaveLength(1);
  const [chat] = conversations as unknown as { id: string }[];
  expect(await working.ask('GET', `/chat/conversations/${chat?.id}/attachments`)).toMatchObject([
    { filename: 'notes.txt', mime_type: 'text/plain', size: 6, status: 'ready' },
  ]);
  const isOfAgent = [expect.stringContaining('agent-runtime')];
  await eventually(async () => expect(await holdersOf('A note')).toEqual(isOfAgent));
});

it('text that is typed after the first prompt stays in the new chat, even if the user opens another chat', async () => {
  const { application, cloud } = working;
  const creation = { method: 'POST', path: '/chat/conversations' } as const;
  const late = { kind: 'late', milliseconds: 3000, times: 1, ...creation } as const;
  const file = (name: string) => working.page.getByText(name, { exact: true });
  const leaveBehind = async (prompt: string, name: string, words: string) => {
    const { page } = working;
    await sendPrompt(page, prompt);
    await shows('');
    const buffer = Buffer.from('A note');
    await page.locator('input[type=file]').setInputFiles({ name, mimeType: 'text/plain', buffer });
    await file(name).first().waitFor(WAIT);
    await type(words);
    await page.keyboard.press('Control+n');
    await shows('');
    expect(await file(name).count()).toBe(0);
  };

  await openChat(null);
  await cloud.addFault(late);
  await leaveBehind('First prompt', 'first.txt', 'Behind the first');
  await type('Another chat');
  const chats = async () => {
    const path = `/chat/conversations?project_id=${working.checkout.id}`;
    return (await working.ask('GET', path)).conversations as unknown as { id: string }[];
  };
  const [made] = await eventually(async () => {
    const all = await chats();
    expect(all).toHaveLength(1);
    return all;
  });
  await showChat(working.page, String(made?.id));
  await shows('Behind the first');
  await file('first.txt').first().waitFor(WAIT);
  await working.page.keyboard.press('Control+n');
  await shows('Another chat');

  let refuse = () => {};
  const hasLeft = new Promise<void>((resolve) => {
    refuse = resolve;
  });
  const refuseLater = async (route: Route) => {
    await hasLeft;
    await route.fulfill({ status: 500 });
  };
  await working.page.route('**/chat/conversations', refuseLater, { times: 1 });
  await leaveBehind('Second prompt', 'second.txt', 'Behind the second');
  refuse();
  await eventually(async () => {
    const text = (await field().innerText()).split(/\n+/);
    expect(text).toEqual(['Second prompt', 'Behind the second']);
  });
  await file('second.txt').first().waitFor(WAIT);

  await cloud.addFault({ ...late, milliseconds: 600_000 });
  await leaveBehind('Third prompt', 'third.txt', 'Behind the third');
  const isKept = expect.arrayContaining([expect.stringContaining('kept-texts')]);
  await eventually(async () => expect(await holdersOf('Behind the third')).toEqual(isKept));
  await application.simulatePowerFailure();
  await cloud.clearFaults();
  await working.restart();
  await eventually(async () => {
    const text = (await field().innerText()).split(/\n+/);
    expect(text).toEqual(['Third prompt', 'Behind the third']);
  });
  await file('third.txt').first().waitFor(WAIT);
});

it('the user can leave a new chat and return to the chat, even before the cloud service has created it', async () => {
  const { page, cloud } = working;
  const late = { kind: 'late', method: 'POST', path: '/chat/conversations', times: 1 } as const;
  const prompt = (text: string) => page.locator('.chat-user-message-content', { hasText: text });
  const leaveFor = async (path: string, text: string) => {
    await openChat(null);
    await sendPrompt(page, text);
    await prompt(text).waitFor(WAIT);
    await page.evaluate(`
      history.pushState(null, '', '${path}');
      dispatchEvent(new PopStateEvent('popstate'));
    `);
    await prompt(text).waitFor({ state: 'hidden', ...WAIT });
  };

  await cloud.addFault({ ...late, milliseconds: 600_000 });
  await leaveFor('/agents', 'First prompt');
  await page.goBack();
  await prompt('First prompt').waitFor(WAIT);
  await page.getByRole('button', { name: 'Stop generating' }).waitFor(WAIT);
  await type('Behind the first');
  await page.keyboard.press('Control+n');
  await shows('');

  for (const path of ['/agents', '/settings']) {
    const text = `Prompt before ${path}`;
    await cloud.addFault({ ...late, milliseconds: 1000 });
    await leaveFor(path, text);
    await eventually(async () => {
      const { conversations } = await working.ask('GET', '/chat/conversations');
      expect(JSON.stringify(conversations)).toContain(text);
    });
    await page.goBack();
    await prompt(text).waitFor(WAIT);
    expect(page.url()).toContain('/chat/');
  }
});

it('no text and no prompt is lost while a chat is being created, and the user stays in the selected chat', async () => {
  const { page, application, cloud } = working;
  const late = { kind: 'late', method: 'POST', path: '/chat/conversations' } as const;
  const other = await working.newChat();
  await openChat(other);
  await field().fill('Third prompt');
  await openChat(null);
  await shows('');
  await cloud.addFault({ ...late, milliseconds: 3000, times: 1 });
  await sendPrompt(page, 'First prompt');
  const letters = 'Written while the chat is being made';
  await type(letters, 100);
  await page.waitForURL(/\/chat\//, WAIT);
  await shows(letters);

  await cloud.addFault({ ...late, milliseconds: 3000, times: 1 });
  await openChat(null);
  await shows('');
  await field().fill('Second prompt');
  await field().press('Enter');
  await openChat(other);
  await shows('Third prompt');
  await field().press('Enter');
  const promptsOf = async () => {
    const { conversations } = await working.ask(
      'GET',
      `/chat/conversations?project_id=${working.checkout.id}`,
    );
    const chats = conversations as unknown as { id: string; last_user_prompt_preview: string }[];
    return chats.map(({ last_user_prompt_preview: prompt }) => prompt).sort();
  };
  await eventually(async () =>
    expect(await promptsOf()).toEqual(['First prompt', 'Second prompt', 'Third prompt']),
  );
  expect(page.url()).toContain(other);

  await application.stop();
  await application.resume();
  working.page = await application.page();
  await eventually(async () => {
    // Enters the text again if it was lost while the window replaced its first, simple text field with the full editor.
    await field().fill('Fourth prompt', WAIT);
    const written = await field().evaluate((element) => {
      const { value, textContent } = element as unknown as { value?: string; textContent: string };
      return value ?? textContent;
    });
    expect(written).toBe('Fourth prompt');
  });
  await field().press('Enter');
  await eventually(async () => expect(await promptsOf()).toContain('Fourth prompt'));
  await shows('');
});
