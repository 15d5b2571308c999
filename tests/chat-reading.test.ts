import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeRepository } from '../app/features/project-source/main/project-fixture';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { type ModelRequest, SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };
const PARAGRAPH = 'Waiting drafts are written with every change and read back at the start. ';

const ANSWER = `## Where drafts are kept

${PARAGRAPH.repeat(6)}See [the manual](https://example.com/manual) and notes.md.

| Where the draft is | Written |
|---|---|
| Open in the editor | every 2 s |

\`\`\`ts
export const store = new DraftStore();
\`\`\`

\`\`\`mermaid
graph TD
  Editor --> Queue
\`\`\`

## What is left

${PARAGRAPH.repeat(12)}

That is all.`;

let providers: SimulatedProviders;
let working: WorkingApplication;

/** Simulates a model that writes a file if the prompt asks for it, and then answers. */
function play({ body }: ModelRequest) {
  const isDone = body.includes('tool_result') || !body.includes('Write notes');
  const arguments_ = { file_path: 'notes.md', content: 'Drafts are kept.\n' };
  return isDone ? { text: ANSWER } : { calls: [{ name: 'write_file', arguments: arguments_ }] };
}

beforeEach(async () => {
  providers = new SimulatedProviders(play);
  working = await WorkingApplication.start(makeRepository, await providers.start());
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  await working.call('credentials.saveApiKeys', keys, { anthropic: state });
  // Reloads the page, which otherwise doesn't notice that the test has saved an API key.
  const { page } = working;
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);
});
afterEach(async () => {
  await working.stop();
  providers.stop();
});

/**
 * Waits until an element has stopped scrolling. Counts frames instead of time, because a busy computer draws them late.
 */
const comesToRest = (locator: Locator) =>
  locator.evaluate(
    (element) =>
      new Promise<void>((resolve) => {
        let top = Number.NaN;
        let frames = 0;
        const look = () => {
          const next = element.getBoundingClientRect().top;
          frames = next === top ? frames + 1 : 0;
          top = next;
          if (frames < 20) element.ownerDocument.defaultView?.requestAnimationFrame(look);
          else resolve();
        };
        look();
      }),
  );

const topOf = async (locator: Locator) =>
  Math.round((await locator.boundingBox())?.y ?? Number.NaN);

it('the user reads an answer, finds text in it, and edits an earlier prompt', async () => {
  const { page } = working;
  const id = await working.newChat('full_access', CLAUDE);
  await working.ask('PATCH', `/chat/conversations/${id}`, { title: 'Keep the drafts' });
  const openChat = async () => {
    await page.getByRole('complementary').getByText('Keep the drafts').first().click(WAIT);
    await page.locator(`.chat-thread-scroll[data-conversation-id="${id}"]`).waitFor(WAIT);
  };
  await openChat();
  const say = (text: string) => sendPrompt(page, text);
  const ends = page.getByText('That is all.');
  await say('Write notes on how drafts travel');
  await ends.waitFor(WAIT);
  expect(await readFile(join(await working.getChatFolder(id), 'notes.md'), 'utf8')).toContain(
    'kept',
  );
  await page.getByText('1 file changed').waitFor(WAIT);
  await page.getByRole('cell', { name: 'every 2 s' }).waitFor(WAIT);
  await page.locator('.mermaid-diagram__svg').waitFor(WAIT);
  await page.getByRole('link', { name: 'the manual' }).waitFor(WAIT);
  await page.getByRole('link', { name: 'notes.md' }).first().waitFor(WAIT);
  expect(await findSeriousAccessibilityProblems(page)).toEqual([]);

  let letAnswer = () => {};
  const holdAnswers = () => {
    providers.held = new Promise<void>((resolve) => {
      letAnswer = resolve;
    });
  };
  holdAnswers();
  await say('And what is left?');
  await page.getByRole('button', { name: 'Stop generating' }).waitFor(WAIT);
  const heading = page.getByRole('heading', { name: 'Where drafts are kept' }).first();
  await page.getByRole('region', { name: 'Conversation' }).hover();
  await eventually(async () => {
    await page.mouse.wheel(0, -400);
    expect(await topOf(heading)).toBeGreaterThan(100);
  });
  await comesToRest(heading);
  const line = await topOf(heading);
  letAnswer();
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  expect(await topOf(heading)).toBe(line);

  await page.keyboard.press('Control+n');
  await page.getByRole('heading', { name: /you want to build/ }).waitFor(WAIT);
  await openChat();
  await eventually(async () => expect(await topOf(heading)).toBe(line));

  await page.getByRole('button', { name: 'Scroll to bottom' }).click(WAIT);
  await eventually(async () => expect(await ends.last().isVisible()).toBe(true));
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('Find in chat').fill('DraftStore');
  await page.getByText('1 / 2').waitFor(WAIT);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: /^Jump to your message: Write notes/ }).click(WAIT);
  await eventually(async () => expect(await topOf(heading)).toBeGreaterThan(0));

  await page.getByRole('button', { name: 'Edit prompt' }).first().dblclick(WAIT);
  const edited = page.getByRole('textbox', { name: 'Edit prompt' }).and(page.locator(':focus'));
  await edited.fill('How do drafts travel?');
  await edited.press('Control+Enter');
  await eventually(async () =>
    expect(await page.locator('.chat-user-message-content').last().innerText()).toBe(
      'How do drafts travel?',
    ),
  );
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);

  holdAnswers();
  await say('And after that?');
  // Until the model is working on this prompt, the next one would only be queued.
  await eventually(() => expect(providers.requests.at(-1)?.body).toContain('And after that?'));
  await sendPrompt(page, 'Think of trains', 'Control+Enter');
  await page.getByText('Waiting for the next step').waitFor(WAIT);
  letAnswer();
  await page.getByRole('button', { name: 'Send message' }).waitFor(WAIT);
  await page.getByRole('button', { name: /^Jump to your message: Think of trains/ }).click(WAIT);
  await eventually(async () => {
    const top = await topOf(page.locator('.chat-user-message', { hasText: 'trains' }));
    expect(top).toBeGreaterThan(100);
    expect(top).toBeLessThan(300);
  });
});
