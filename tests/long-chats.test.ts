/*
 * Checks searching, scrolling, editing and retrying in chats that are too long to be displayed at
 * once. The setup sends 150 prompts to one chat through a simulated agent runtime, which answers
 * them all except one that fails. The tests share this chat, the page and the runtime connection,
 * so what one of them leaves open or changes is there for the next. Tests that need special
 * content create a chat of their own, and most steps go through `find`, `openChat` and `inSight`.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from './eventually';
import { prepareWindowPage, type WindowPage } from './window-page';

const DESK = 'desk-runtime';
/**
 * Searches depend on this number. `Prompt 20` or `Prompt 33` occurs in just one prompt, but
 * `Prompt 14` would also match 140 to 149, and with more than 200 turns `Prompt 20` would no
 * longer be unique.
 */
const TURNS = 150;
/**
 * Only one turn fails, because clicking “Retry” requires that a single button matches.
 */
const FAILED = 20;

let window: WindowPage;
/**
 * Stays connected until the end, since tests let it report further answers.
 */
let runtime: Awaited<ReturnType<WindowPage['linkRuntime']>>;
let chat: string;
let others: string;

/**
 * Roughly 500 characters, so that the turns together are far higher than the window.
 */
const answer = (turn: number) => `Answer ${turn}.\n\n${'And so on, line by line. '.repeat(20)}`;

beforeAll(async () => {
  window = await prepareWindowPage();
  chat = await window.createProjectChat(DESK);
  others = await window.createProjectChat(DESK);
  runtime = await window.linkRuntime(DESK);
  for (let turn = 0; turn < TURNS; turn++) {
    const content = turn === 0 ? 'Prompt 0 is about zebras' : `Prompt ${turn}`;
    const id = `turn-${turn}`;
    await sendPrompt(chat, id, content);
    if (turn === FAILED) fail(id);
    else runtime.report(chat, id, 1, 'completed', answer(turn));
    // Waits for each turn to be stored before the next prompt is sent, which keeps the turns in
    // order.
    await runtime.next('turn.stored');
  }
  // Drops what the runtime has received during the setup, before the tests wait for messages of
  // their own.
  runtime.received.length = 0;
});
afterAll(async () => {
  runtime.close();
  await window.close();
});

/** Sends a prompt to a chat, and waits until the simulated agent runtime has received it. */
async function sendPrompt(chatId: string, commandId: string, content: string) {
  const command = { command_id: commandId, kind: 'send', content };
  await window.call('POST', `/agents/conversation-actors/${chatId}/commands`, { command });
  await runtime.next('turn.start');
}

/**
 * Reports a failure in the shared chat. The report is written out in full because it carries an
 * error and has no units.
 */
function fail(commandId: string) {
  const error = {
    code: 'provider_overloaded',
    message: 'The provider is overloaded.',
    retryable: true,
  };
  runtime.send({
    type: 'turn.report',
    report: {
      conversation_id: chat,
      command_id: commandId,
      revision: 1,
      status: 'failed',
      units: [],
      error,
      metadata: {},
    },
  });
}

/**
 * The exact match keeps `Prompt 1` from matching `Prompt 10`, and the region leaves out the same
 * text elsewhere in the window.
 */
const shown = (text: string) =>
  window.page.getByRole('region', { name: 'Conversation' }).getByText(text, { exact: true });
/**
 * Passes once the top of the first match is between 0 and 700 pixels. A text without a box gives
 * undefined, which fails the comparison, so the check is repeated until the text is rendered.
 */
const inSight = (text: string) =>
  eventually(async () => {
    const box = await shown(text).first().boundingBox();
    expect(box?.y).toBeGreaterThan(0);
    expect(box?.y).toBeLessThan(700);
  });

/**
 * `expected` is the whole text of the counter, the current match and the total, as in `1 / 2`.
 * Waiting for it ensures that the search has finished before a test goes on.
 */
async function find(text: string, expected: string) {
  const { page } = window;
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('Find in chat').fill(text);
  await page.locator('.chat-find-bar__count').getByText(expected, { exact: true }).waitFor();
}

/**
 * By default, this waits for the last prompt, `Prompt 149`. A caller that opens another chat or an
 * older part has to name a text that is displayed there.
 */
async function openChat(path = `/chat/${chat}`, text = `Prompt ${TURNS - 1}`) {
  await window.open(path);
  await shown(text).waitFor();
}

it('a search in a long chat finds its first messages', async () => {
  await openChat();
  await find('zebras', '1 / 1');
  await inSight('Prompt 0 is about zebras');
  await find('giraffes', 'No matches');
});

it('searching a chat finds newer messages that aren’t loaded because an older part of the chat is displayed', async () => {
  const { page } = window;
  const { results } = await window.call<{ results: { match: { message_id: string } }[] }>(
    'POST',
    '/chat/search',
    { query: 'Prompt 60' },
  );
  await openChat(`/chat/${chat}?prompt=${results[0]?.match.message_id}`, 'Prompt 60');
  const isOld = page.getByText('Viewing historical search match');
  await isOld.waitFor();
  await find('Prompt 60', '1 / 1');
  // This match is in the part that is already displayed, so the page stays there. `Prompt 140` is
  // outside of it, and finding it has to bring back the newer messages.
  expect(await isOld.isVisible()).toBe(true);
  await find('Prompt 140', '1 / 1');
  await inSight('Prompt 140');
  await isOld.waitFor({ state: 'hidden' });
});

/** Records the passages of search results that the page highlights. They are highlighted only for a moment. */
const RECORD_PASSAGES = `{
  window.passages = [];
  const { set } = HighlightRegistry.prototype;
  HighlightRegistry.prototype.set = function (name, highlight) {
    if (name === 'chat-search-passage') passages.push([...highlight][0]);
    return set.call(this, name, highlight);
  };
}`;

it.each([
  ['in the middle of a long answer', 'walrus'],
  ['in the hidden part of a long prompt', 'narwhal'],
])('a search result %s is scrolled into view and highlighted', async (_where, word) => {
  const { page } = window;
  const longChat = await window.createProjectChat(DESK);
  const text = Array.from({ length: 400 }, (_, line) => `Line ${line} of a long text.`);
  const textWith = (found: string) => text.with(200, `Here is the *${found}*.`).join('\n\n');
  for (const [id, content, answered] of [
    ['first', textWith('narwhal'), 'Done.'],
    ['second', 'Write about animals', textWith('walrus')],
    ['third', 'Thank you', textWith('end')],
  ] as const) {
    // The word is part of the command ID, because this test runs twice and both runs send a first,
    // second and third prompt.
    await sendPrompt(longChat, `${word}-${id}`, content);
    runtime.report(longChat, `${word}-${id}`, 1, 'completed', answered);
    await runtime.next('turn.stored');
  }
  // Starts in another chat, so that clicking the result has to switch chats. The recorder must be
  // installed before that click, or the highlight would be gone unseen.
  await openChat();
  await page.evaluate(RECORD_PASSAGES);
  await page.keyboard.press('Control+g');
  await page.getByLabel('Search projects and chats').fill(word);
  await page.locator('[data-passage] mark').first().click();
  // Waits until the highlight has ended, because the transcript could still scroll away before.
  await page.waitForFunction(`passages.length > 0 && !CSS.highlights.has('chat-search-passage')`);
  // A range keeps following its text in the document, so its position can still be read after the
  // highlight has been removed.
  const [passage, top] = await page.evaluate<[string, number]>(
    `[String(passages.at(-1)), passages.at(-1).getBoundingClientRect().top]`,
  );
  expect(passage).toBe(word);
  expect(top).toBeGreaterThan(50);
  expect(top).toBeLessThan(700);
});

it('search results and matches of “Find in chat” are scrolled into view in a long line of code', async () => {
  const { page } = window;
  const codeChat = await window.createProjectChat(DESK);
  await sendPrompt(codeChat, 'code', 'Write code');
  // More than 250 characters separate the two words, and another 250 follow the second one.
  // Scrolling to either end of the line is therefore not enough to show `pangolin`.
  const line = `const aardvark = '${'-'.repeat(250)}'; // pangolin ${'-'.repeat(250)}`;
  runtime.report(codeChat, 'code', 1, 'completed', `\`\`\`ts\n${line}\n\`\`\``);
  await runtime.next('turn.stored');
  const code = page.getByRole('group', { name: 'Code' });
  const isInView = (word: string) =>
    eventually(async () => {
      // Looks for the word in each text node and compares the edges of its range with those of the
      // code block. Only the horizontal position counts, and a word that is split between two
      // nodes isn't found.
      const isWordInView = await code.evaluate((element, text) => {
        const range = element.ownerDocument.createRange();
        const texts = element.ownerDocument.createTreeWalker(element, 4);
        while (texts.nextNode()) {
          const start = texts.currentNode.textContent?.indexOf(text) ?? -1;
          if (start < 0) continue;
          range.setStart(texts.currentNode, start);
          range.setEnd(texts.currentNode, start + text.length);
          const [view, found] = [element, range].map((each) => each.getBoundingClientRect());
          return found.left >= view.left && found.right <= view.right;
        }
        return false;
      }, word);
      expect(isWordInView).toBe(true);
    });

  await openChat();
  await page.keyboard.press('Control+g');
  await page.getByLabel('Search projects and chats').fill('pangolin');
  await page.locator('[data-passage] mark').first().click();
  await isInView('pangolin');
  // The first word is near the start of the line, so the code has to scroll back to the left, and
  // then to the right again for the next search.
  await find('aardvark', '1 / 1');
  await isInView('aardvark');
  await find('pangolin', '1 / 1');
  await isInView('pangolin');
  await page.keyboard.press('Escape');
});

it('the button “Scroll to bottom” ends a search for a message that no longer exists', async () => {
  const { page } = window;
  await openChat(`/chat/${chat}?prompt=missing`);
  const error = page.getByText('This message is no longer available.');
  await error.waitFor();
  // The wheel acts on what is under the mouse, so the mouse has to be over the conversation first.
  await page.getByRole('region', { name: 'Conversation' }).hover();
  await page.mouse.wheel(0, -2000);
  await page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await error.waitFor({ state: 'hidden' });
});

it('“Find in chat” expands the steps of an answer if they contain the text, and doesn’t scroll back to them if the user goes on to the next match', async () => {
  const { page } = window;
  const stepsChat = await window.createProjectChat(DESK);
  await sendPrompt(stepsChat, 'steps', 'Look around');
  const call = { tool_call_id: 'read', tool_name: 'read_file', status: 'completed' };
  const groups = [{ group_id: 'group', narration: 'I saw an ocelot.', tool_calls: [call] }];
  const trace = { kind: 'assistant_trace', scope: 'intermediate', order: 0, groups };
  const report = (revision: number, status: 'streaming' | 'completed') =>
    runtime.send({
      type: 'turn.report',
      report: {
        conversation_id: stepsChat,
        command_id: 'steps',
        revision,
        status,
        units: [
          { type: 'timeline_block', data: { block_id: 'trace', ...trace } },
          { type: 'text', data: { text: 'Done.' } },
        ],
        error: null,
        metadata: {},
      },
    });
  // The chat is opened while the answer is still streaming, so the page itself sees it completed
  // with the higher revision, and closes the steps.
  report(1, 'streaming');
  await openChat(`/chat/${stepsChat}`, 'I saw an ocelot.');
  report(2, 'completed');
  await page.locator('.turn-progress[data-open="false"]').waitFor();
  await sendPrompt(stepsChat, 'next', 'Go on');
  // Seven copies make about 3,500 characters, which puts the second ocelot far below the one in
  // the steps.
  runtime.report(stepsChat, 'next', 1, 'completed', `${answer(1).repeat(7)}\n\nOne more ocelot.`);
  await shown('One more ocelot.').waitFor();

  // From now on, answers that are out of view stay on the page. Otherwise, the steps would be closed again.
  await page.evaluate('new Promise(requestIdleCallback)');
  // A search only finds text in steps that have been open since the answer was drawn. The answer may have been drawn
  // again, because it was out of view.
  await page.getByRole('region', { name: 'Conversation' }).hover();
  await page.mouse.wheel(0, -10_000);
  const steps = page.locator('.turn-progress').first();
  // Opens the steps and closes them again: their text has then been rendered, but the search still
  // has to expand them.
  for (const isOpen of [true, false]) {
    await steps.getByRole('button').first().click();
    await page.locator(`.turn-progress[data-open="${isOpen}"]`).waitFor();
  }

  // Keeps the steps from reaching their full height before the user goes on.
  await page.addStyleTag({ content: '.collapse-region { transition-duration: 1000s !important }' });
  await find('ocelot', '1 / 2');
  await page.locator('.turn-progress[data-open="true"]').waitFor();
  // Goes on while the steps are still expanding, since their transition now takes 1000 seconds.
  await page.keyboard.press('Enter');
  await inSight('One more ocelot.');
  // Ends the transitions at once and waits two frames, so that a late scroll back to the steps
  // would have happened before the next check.
  await page.evaluate(`new Promise((resolve) => {
    for (const animation of document.getAnimations()) {
      if (animation instanceof CSSTransition) animation.finish();
    }
    requestAnimationFrame(() => requestAnimationFrame(resolve));
  })`);
  await inSight('One more ocelot.');
  // The second of two matches is the current one, so the search starts over at the first.
  await page.keyboard.press('Enter');
  await inSight('I saw an ocelot.');
  await page.keyboard.press('Escape');
});

it('an unsent edit of an early prompt is kept when the user scrolls away or opens another chat', async () => {
  const { page } = window;
  await openChat();
  await find('Prompt 33', '1 / 1');
  await inSight('Prompt 33');
  await page.keyboard.press('Escape');
  await shown('Prompt 33').dblclick();
  const editor = page.getByRole('textbox', { name: 'Edit prompt' });
  await editor.fill('Prompt 33, in blue');
  // Moves the focus out of the editor before scrolling. The next steps need the editor to leave
  // the page, so that its text has to be kept elsewhere.
  await page.getByRole('textbox', { name: 'Message' }).click();
  await page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await editor.waitFor({ state: 'detached' });

  await window.open(`/chat/${others}`);
  await openChat();
  // Searches for the neighbouring prompt, which brings the edited one back onto the page without
  // looking for its own text.
  await find('Prompt 32', '1 / 1');
  await page.keyboard.press('Escape');
  await page.getByText('Edited message not sent yet').waitFor();
  expect(await editor.inputValue()).toBe('Prompt 33, in blue');
  // Discards the edit, so that the shared chat shows its original prompt again.
  await page.getByRole('button', { name: 'Cancel' }).click();
  await shown('Prompt 33').waitFor();
});

it('retrying an early prompt scrolls to the new answer', async () => {
  const { page } = window;
  await openChat();
  await find(`Prompt ${FAILED}`, '1 / 1');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Retry' }).click();
  // A retry is a new command, so its ID is taken from the message that the runtime receives.
  const { command } = await runtime.next('turn.start');
  runtime.report(chat, command.command_id, 1, 'completed', 'It works now.');
  await inSight('It works now.');
  await inSight(`Prompt ${FAILED}`);
});

it('the scroll position stays the same when a long answer below it becomes shorter', async () => {
  const { page } = window;
  await openChat();
  // This search makes the page load the whole chat.
  await find('zebras', '1 / 1');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await shown(`Prompt ${TURNS - 1}`).waitFor();

  const row = (turn: number) => `[data-row-key="command:turn-${turn}:assistant"]`;
  const enlarge = (turn: number) =>
    page.addStyleTag({ content: `${row(turn)} { min-height: 2000px }` });
  const [read, latest] = [page.locator(row(TURNS - 2)), page.locator(row(TURNS - 1))];
  await enlarge(TURNS - 1);
  // The handle of this style is kept because removing it is what makes the row shorter later.
  const unfolded = await enlarge(TURNS - 2);
  // Returns the vertical position of the row. In this test, a row that isn't rendered is always above the visible part,
  // so the function returns a large negative number for it.
  const top = async () => ((await read.count()) ? (await read.boundingBox())?.y : null) ?? -2000;
  await page.getByRole('region', { name: 'Conversation' }).hover();
  // Scrolls by the distance that is left: a row at 350 needs 250 pixels more, and one that isn't
  // rendered counts as -2000, which scrolls up by 2100. This ends when the row is at 100 and the
  // last answer is no longer rendered.
  await eventually(async () => {
    await page.mouse.wheel(0, (await top()) - 100);
    await page.waitForTimeout(300);
    expect([await top(), await latest.count()]).toEqual([100, 0]);
  });
  await unfolded.evaluate((style) => (style as unknown as { remove(): void }).remove());
  // The last answer is rendered again once the shorter row lets it move up. Only then does the
  // position show whether the page has stayed in place.
  await latest.waitFor();
  expect(await top()).toBe(100);
});
