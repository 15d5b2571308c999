import { afterAll, beforeAll, expect, it } from 'vitest';
import { PASTED_TEXTS, TYPED_TEXTS } from '../app/renderer/composer/editor/prompt-texts-fixture';
import { eventually, WAIT } from './eventually';
import { LoopbackProviders } from './loopback-providers';
import { showChat } from './sidebar-steps';
import { WorkingApplication } from './working-application';

const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

let providers: LoopbackProviders;
let working: WorkingApplication;

beforeAll(async () => {
  providers = new LoopbackProviders(() => ({ text: 'Thanks.' }));
  working = await WorkingApplication.start(undefined, await providers.start());
  const keys = { anthropic_api_key: 'sk-ant-key-of-the-user-1234' };
  const state = { redacted_label: '1234', validation_status: 'valid', last_validated_at: null };
  await working.call('credentials.saveApiKeys', keys, { anthropic: state });
  const { page } = working;
  await Promise.all([page.waitForEvent('load'), page.evaluate('location.reload()')]);
});
afterAll(async () => {
  await working.stop();
  providers.stop();
});

/** What the agent has read of its user, without what the application adds. */
function heard(): string[] {
  const { messages } = JSON.parse(providers.requests.at(-1)?.body ?? '{"messages":[]}');
  return messages
    .filter(({ role }: { role: string }) => role === 'user')
    .flatMap(({ content }: { content: { text: string }[] }) => content)
    .map(({ text }: { text: string }) => text.replace(/\n\nState of the checkout when .*$/s, ''));
}

const field = () => working.page.locator('.prompt-markdown-editor[aria-disabled="false"]');

async function openChat(): Promise<string> {
  const id = await working.newChat('full_access', CLAUDE);
  await showChat(working.page, id);
  await field().click(WAIT);
  return id;
}

const paste = (text: string) =>
  working.page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', ${JSON.stringify(text)});
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement.dispatchEvent(event);
  }`);

async function type(text: string): Promise<void> {
  for (const [place, line] of text.split('\n').entries()) {
    if (place > 0) await working.page.keyboard.press('Shift+Enter');
    await working.page.keyboard.type(line);
  }
}

async function send(): Promise<void> {
  // A key before it would find an empty field.
  await eventually(async () => expect(await field().textContent()).not.toBe(''));
  await working.page.keyboard.press('Enter');
  await eventually(async () => expect(await field().textContent()).toBe(''));
}

it.each([
  ['pasted', PASTED_TEXTS, paste],
  ['typed', TYPED_TEXTS, type],
] as const)('an agent reads what was %s', async (_, texts, put) => {
  await openChat();
  for (const text of Object.values(texts)) {
    await put(text);
    await send();
  }
  await eventually(() => expect(heard()).toHaveLength(Object.keys(texts).length));
  expect(heard()).toEqual(Object.values(texts));
});

it('a text stays the same in a draft, in the history, as a copy, as an edit and after a restart', async () => {
  const texts = [PASTED_TEXTS['Markdown itself'], TYPED_TEXTS['markup that is none']];
  const ids: string[] = [];
  for (const text of texts) {
    const { page } = working;
    const isHeard = (times: number) =>
      eventually(() => expect(heard()).toEqual(Array.from({ length: times }, () => text)));
    const id = await openChat();
    ids.push(id);
    await paste(text);
    await openChat();
    await showChat(page, id);
    await field().click(WAIT);
    await send();
    await isHeard(1);
    await page.keyboard.press('ArrowUp');
    await send();
    await isHeard(2);
    await page.getByRole('button', { name: 'Copy prompt' }).first().click(WAIT);
    await field().click(WAIT);
    await page.keyboard.press('Control+v');
    await send();
    await isHeard(3);
    await page.getByRole('button', { name: 'Edit prompt' }).first().click(WAIT);
    await page.getByRole('textbox', { name: 'Edit prompt' }).press('Control+Enter', WAIT);
    await isHeard(4);
    await field().click(WAIT);
    await paste(text);
  }
  await working.restart();
  for (const [place, id] of ids.entries()) {
    await showChat(working.page, id);
    await field().click(WAIT);
    await send();
    await eventually(() => expect(heard()).toEqual(Array.from({ length: 5 }, () => texts[place])));
  }
});
