import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Request, Route } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { eventually } from './eventually';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

interface Item {
  _localId: string;
  status: string;
  error?: string;
  attachment_id?: string;
}

let window: WindowPage;
let conversationId: string;

const run = <Result>(script: string) => window.page.evaluate<Result>(script);
const shown = () => run<Item[]>("drafts.list('chat')");
const stage = (isReady = false) =>
  run<string>(`drafts.stage('chat', new File(['Hello'], 'notes.txt'), ${isReady})`);
const heldByService = (id = conversationId) =>
  window.call<{ attachment_id: string; filename: string }[]>(
    'GET',
    `/chat/conversations/${id}/attachments`,
  );
const newConversation = async () =>
  (await window.call<{ id: string }>('POST', '/chat/conversations', {})).id;
const expectShown = (...items: Partial<Item>[]) =>
  eventually(async () => expect(await shown()).toMatchObject(items));
const expectNothingLeft = () => eventually(async () => expect(await heldByService()).toEqual([]));

/** Intercepts the next request whose URL matches, so that the test can decide what happens to it. */
const next = (kind: RegExp) =>
  new Promise<Route>((resolve) => {
    void window.page.route(kind, resolve, { times: 1 });
  });
const isDeletion = (request: Request) => request.method() === 'DELETE';

const BYTES = /attachment-uploads/;
const COMPLETION = /uploads\/[^/]+\/complete/;

beforeAll(async () => {
  window = await prepareWindowPage();
  await window.open();
  await loadClients(window.page);
});
afterAll(() => window.close());

beforeEach(async () => {
  conversationId = await newConversation();
  await run(`globalThis.drafts = new clients.AttachmentDrafts('${conversationId}'); null`);
});
afterEach(() => window.page.unrouteAll());

it('a file that is removed during its upload is also deleted from the cloud service', async () => {
  const bytes = next(BYTES);
  const id = await stage();
  await run(`drafts.startUpload('${conversationId}', '${id}')`);
  const route = await bytes;
  await run(`drafts.remove('${id}')`);
  const deletion = window.page.waitForRequest(isDeletion);
  await route.continue();
  await (await deletion).response();
  expect(await shown()).toEqual([]);
  await expectNothingLeft();
});

it('if an interrupted upload is retried, only the last uploaded copy of the file is kept', async () => {
  const completion = next(COMPLETION);
  const id = await stage();
  await run(`drafts.startUpload('${conversationId}', '${id}')`);
  const route = await completion;
  // Simulates a lost response: the cloud service stores the file, but the page gets no answer.
  await route.fetch();
  expect(await heldByService()).toHaveLength(1);
  await route.abort();
  await expectShown({ status: 'error' });
  await expectNothingLeft();

  for (let attempt = 1; attempt <= 2; attempt++) {
    await run(`drafts.retry('${conversationId}', '${id}')`);
    await expectShown({ status: 'ready' });
    await eventually(async () => {
      const [item] = await shown();
      expect(await heldByService()).toMatchObject([{ attachment_id: item?.attachment_id }]);
    });
  }
});

it('an attachment of a failed prompt is kept, and moves to the chat in which the prompt is sent again', async () => {
  const id = await stage(true);
  const send = (conversation: string) =>
    run(`(async () => {
      globalThis.sent = drafts.list('chat');
      drafts.markSubmitted(sent);
      return drafts.prepare('${conversation}', sent);
    })()`);
  await send(conversationId);
  expect(await shown()).toEqual([]);
  await run("drafts.rollBack('chat', sent)");
  await expectShown({ _localId: id, status: 'ready' });

  const other = await newConversation();
  await send(other);
  await expectNothingLeft();
  expect(await heldByService(other)).toHaveLength(1);

  await run('drafts.clear(sent)');
  expect(await shown()).toEqual([]);
  await run("fetch('/')");
  expect(await heldByService(other)).toHaveLength(1);
});

it('a file is sent with the content it had when it was selected, and unreadable files are reported immediately', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'window-attachments-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  await run(
    "document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))",
  );
  const choose = async (name: string) => {
    await writeFile(join(folder, name), 'Hello');
    await window.page.locator('body > input').setInputFiles(join(folder, name));
    // Reads `size` to make the browser access the file now. Until then, it only holds a reference.
    await run("globalThis.file = document.querySelector('body > input').files[0]; file.size");
  };
  await choose('notes.txt');
  const id = await run<string>("drafts.stage('chat', file, true)");
  await eventually(async () => expect(await run(`drafts.bytes.read('${id}', 5)`)).not.toBeNull());
  await writeFile(join(folder, 'notes.txt'), 'Changed since');
  await run(`drafts.prepare('${conversationId}', drafts.list('chat'))`);
  expect(await heldByService()).toMatchObject([{ filename: 'notes.txt', size: 5 }]);

  await choose('gone');
  await rm(join(folder, 'gone'));
  await run("drafts.stage('chat', file, true)");
  await expectShown(
    { status: 'ready' },
    // Checks that the error for a deleted file also mentions folders, because the browser can't distinguish a deleted
    // file from a folder.
    { status: 'error', error: expect.stringMatching('Folders') },
  );
  await eventually(async () => {
    const later = `new clients.AttachmentDrafts('${conversationId}').list('chat')`;
    expect(await run(later)).toMatchObject([{ filename: 'notes.txt' }]);
  });
});

it('signing out cancels the upload of attachments and removes the attachments from the unsent message', async () => {
  const bytes = next(BYTES);
  await stage(true);
  await run(`globalThis.sending = drafts.prepare('${conversationId}', drafts.list('chat'))
    .catch(({ message }) => message); null`);
  const route = await bytes;
  await run('drafts.retire()');
  await route.continue();
  expect(await run('sending')).toBe('Attachment draft is no longer active');
  await stage();
  expect(await shown()).toEqual([]);
});

it('a message shows the file names of its attachments', async () => {
  const chat = await window.createProjectChat('desk');
  const runtime = await window.linkRuntime('desk');
  const sendWith = async (name: string) => {
    await run(`(async () => {
      const drafts = new clients.AttachmentDrafts('${name}');
      const id = drafts.stage('chat', new File(['Hello'], '${name}'), false);
      await drafts.startUpload('${chat}', id);
    })()`);
    const id = await eventually(async () => {
      const file = (await heldByService(chat)).find(({ filename }) => filename === name);
      expect(file).toBeDefined();
      return file?.attachment_id;
    });
    const metadata = { attachment_filenames: [id] };
    const command = { command_id: name, kind: 'send', content: `Read ${name}`, metadata };
    await window.call('POST', `/agents/conversation-actors/${chat}/commands`, { command });
    runtime.report(chat, name, 1, 'completed', 'Done.');
  };
  const isShown = (name: string) =>
    window.page.locator('.chat-user-attachments').getByText(name, { exact: true }).waitFor();
  await sendWith('first.txt');
  await window.open(`/chat/${chat}`);
  await isShown('first.txt');
  await loadClients(window.page);
  await sendWith('second.txt');
  await isShown('second.txt');
  runtime.close();
});
