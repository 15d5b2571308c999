/*
 * Checks that a chat on the page ends up with the same messages that the cloud service has stored,
 * although realtime messages get lost, doubled or delayed, or the service restarts. Each test gets
 * its own window and chat. It sends prompts through the API and then plays the runtime itself, by
 * reporting the answers with rising revisions. Messages from the service pass through `onTheWay`,
 * which a test can replace at any time.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { TurnReport } from '../local/runtime-link';
import { eventually } from './eventually';
import { loadClients } from './window-clients';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
/**
 * Applied in turn, so that of five messages one is lost, one is doubled, one is delayed and two
 * arrive normally.
 */
const FATES = ['lost', 'repeated', 'late', 'brought', 'brought'];

interface Row {
  type: string;
  content: string;
  isStreaming?: boolean;
  status?: string;
}

let window: WindowPage;
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;
let conversationId: string;
/** Decides what happens to a message from the cloud service before it reaches the page. */
let onTheWay: (message: string, deliver: (message: string) => void) => void;

/**
 * Evaluates the script inside the page, where `loadClients` has put the global `clients`.
 */
const run = <Result>(script: string) => window.page.evaluate<Result>(script);
const shownRows = () => run<Row[]>('clients.shown.thread.messages');
const readTranscriptRows = () => run<Row[]>(`clients.readTranscriptRows('${conversationId}')`);
const prompt = (id: string) =>
  window.call('POST', `/agents/conversation-actors/${conversationId}/commands`, {
    command: { command_id: id, kind: 'send', content: `Prompt ${id}` },
  });
const report = (id: string, revision: number, status: TurnReport['status'], text: string) =>
  runtime.report(conversationId, id, revision, status, text);

/** Waits until the page shows exactly the messages that the cloud service has stored, ending with the text `end`. */
const expectTheRecord = (end: string) =>
  eventually(async () => {
    const rows = await readTranscriptRows();
    // Without this check, the comparison below could succeed while both sides still lack the last
    // answer.
    expect(rows.at(-1)).toMatchObject({ content: end, status: 'completed' });
    expect(await shownRows()).toEqual(rows);
    return rows;
  });

beforeEach(async () => {
  window = await prepareWindowPage();
  onTheWay = (message, deliver) => deliver(message);
  const { page } = window;
  // Comes before `window.open`, since a socket that already exists can't be routed any more.
  await page.routeWebSocket(/connection\/websocket/, (socket) => {
    socket
      .connectToServer()
      .onMessage((message) => onTheWay(String(message), (text) => socket.send(text)));
  });
  conversationId = await window.createProjectChat(DESK);
  runtime = await window.linkRuntime(DESK);
  await window.open();
  await loadClients(page);
  await run(`clients.openChat('${conversationId}')`);
  // The tests start only when the chat is connected, so that their reports reach the page as
  // realtime messages.
  await eventually(async () =>
    expect(await run('clients.shown.connection?.connectionStatus')).toBe('connected'),
  );
});

afterEach(async () => {
  runtime.close();
  await window.close();
});

it('a chat shows all messages, even if events are lost, repeated or delayed', async () => {
  let frames = 0;
  onTheWay = (message, deliver) => {
    const fate = message.includes('actor_projection') ? FATES[frames++ % FATES.length] : 'brought';
    if (fate === 'late') setTimeout(() => deliver(message), 50);
    else if (fate !== 'lost') deliver(message);
    if (fate === 'repeated') deliver(message);
  };
  for (const id of ['a', 'b', 'c']) {
    await prompt(id);
    for (let revision = 1; revision <= 20; revision++) {
      // Revisions 7 and 14 carry 60,000 words, or 300,000 characters, and the next ones are short
      // again. So the text both jumps in size and shrinks.
      const text = `${id} ${'word '.repeat(revision % 7 === 0 ? 60_000 : revision)}`;
      report(id, revision, revision === 20 ? 'completed' : 'streaming', text);
      // Waits between the reports, because the cloud service would combine them otherwise.
      await new Promise((resolve) => setTimeout(resolve, 60));
    }
  }
  // With at least 21 messages, each fate has occurred four times or more.
  await eventually(() => expect(frames).toBeGreaterThan(20));
  // The last answer travels undisturbed, which gives the page an occasion to notice and fill its
  // gaps.
  onTheWay = (message, deliver) => deliver(message);
  await prompt('last');
  report('last', 1, 'completed', 'The end');
  const rows = await expectTheRecord('The end');
  expect(rows.map(({ type }) => type)).toEqual(
    ['a', 'b', 'c', 'last'].flatMap(() => ['user', 'ai']),
  );
});

it('an answer continues after the cloud service was restarted', async () => {
  await prompt('a');
  report('a', 1, 'streaming', 'It begins');
  await eventually(async () => expect((await shownRows())[1]?.content).toBe('It begins'));
  await window.restartService();
  // The new link names command `a` as still running, so the reports can go on with revision 2.
  runtime = await window.linkRuntime(DESK, [{ conversation_id: conversationId, command_id: 'a' }]);
  report('a', 2, 'streaming', 'It begins and goes on');
  await eventually(async () =>
    expect((await shownRows())[1]).toMatchObject({
      content: 'It begins and goes on',
      isStreaming: true,
    }),
  );
  report('a', 3, 'completed', 'It begins and ends');
  await expectTheRecord('It begins and ends');
});
