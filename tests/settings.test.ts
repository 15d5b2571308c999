import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { eventually, WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { chooseInAccountMenu, openSettings } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { SimulatedAccounts } from './simulated-accounts';
import { SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

let providers: SimulatedProviders;
let accounts: SimulatedAccounts;
let working: WorkingApplication;
let page: Page;

beforeEach(async () => {
  providers = new SimulatedProviders(({ url }) => ({ text: `Good day from ${url}` }));
  const models = await providers.start();
  accounts = new SimulatedAccounts(models.VOSTREL_OPENAI_URL);
  working = await WorkingApplication.start(undefined, { ...models, ...(await accounts.start()) });
  page = working.page;
});
afterEach(async () => {
  await working.stop();
  providers.stop();
  accounts.stop();
});

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
const press = (name: string) => button(name).click(WAIT);
const keyOf = (provider: string) => page.getByRole('textbox', { name: `${provider} API key` });

async function openKeys() {
  await chooseInAccountMenu(page, 'Settings');
  await press('Billing');
  await press('Connect your AI');
}

async function expectAnswer(prompt: string, answer: string) {
  await sendPrompt(page, prompt);
  // The selector for one row of the transcript. The test searches only the row with the answer to this prompt, because
  // earlier answers may contain the same text.
  const row = '.chat-message-list__row';
  const turn = page.locator(`${row}:has-text("${prompt}") + ${row} .answer-stream`);
  await turn.getByText(answer).waitFor(WAIT);
  await button('Send message').waitFor(WAIT);
}

async function restart() {
  await working.application.stop();
  await working.restart();
  page = working.page;
}

async function chooseAgent(name: string) {
  await press('Preferences');
  await page.getByRole('button', { name: 'Default Coding Agent' }).click(WAIT);
  await page.getByRole('menuitemradio', { name }).click(WAIT);
}

const expectAgent = (default_coding_agent: string) =>
  eventually(async () =>
    expect(await working.ask('GET', '/auth/me/preferences')).toMatchObject({
      preferences: { default_coding_agent },
    }),
  );

async function connect(name: string) {
  await page.locator('.setting', { hasText: name }).getByRole('button').click(WAIT);
  await accounts.confirmConnection(await working.application.openedAddress());
}

it('prompts are sent to the AI provider that the user has connected last', async () => {
  await page.keyboard.press('Control+n');
  await expectAnswer('Hello', 'I am the built-in rehearsal model.');

  await openKeys();
  await keyOf('Anthropic').fill('sk-ant-refused');
  await keyOf('Anthropic').press('Enter');
  await page.getByRole('link', { name: 'Anthropic API error documentation' }).waitFor(WAIT);
  expect(await keyOf('Anthropic').inputValue()).toBe('sk-ant-refused');
  await keyOf('Anthropic').fill('sk-ant-of-the-user');
  await keyOf('Anthropic').press('Enter');
  await page.getByText('Anthropic API key saved.').waitFor(WAIT);
  await press('Back to chat');
  await expectAnswer('Hello again', 'Good day from /anthropic');
  await restart();
  await expectAnswer('Hello after a restart', 'Good day from /anthropic');

  await openKeys();
  await press('Remove Anthropic API key');
  await press('Remove key');
  await page.getByText('Anthropic API key removed.').waitFor(WAIT);
  await press('Back to chat');
  await expectAnswer('Hello without it', 'I am the built-in rehearsal model.');

  await openKeys();
  await connect('ChatGPT');
  await page.getByText('Plus plan.').waitFor(WAIT);
  await connect('OpenRouter');
  await eventually(async () => expect(await button('Disconnect').count()).toBe(2));
  await press('Back to chat');
  await expectAnswer('Hello with accounts', 'Good day from /openai');

  await openKeys();
  await keyOf('OpenAI').fill('sk-half-typed');
  await press('Back to chat');
  await chooseInAccountMenu(page, 'Logout');
  await signIn(working.application, working.cloud, 'collaborator');
  await openKeys();
  await eventually(async () => expect(await button('Connect').count()).toBe(2));
  expect(await keyOf('OpenAI').inputValue()).toBe('');
});

it('changed settings are kept after a restart', async () => {
  const chat = await working.newChat();
  await working.ask('PATCH', `/chat/conversations/${chat}`, { title: 'An old chat' });
  await working.ask('PATCH', `/chat/conversations/${chat}`, { status: 'archived' });

  await openSettings(page);
  await page.getByRole('textbox', { name: 'Preferred name' }).fill('Ada', WAIT);
  const picture = { name: 'ada.png', mimeType: 'image/png', buffer: PICTURE };
  await page.locator('input[type=file]').last().setInputFiles(picture);
  await press('Save changes');
  await button('Saved').waitFor(WAIT);
  await press('Archived chats');
  await press('Expand Shop');
  await press('Unarchive An old chat');
  await page.getByText('1 chat unarchived.').waitFor(WAIT);
  await press('Appearance');
  await button(/^Dark/).click(WAIT);
  await press('Keyboard shortcuts');
  await button('Change Focus message composer shortcut').dblclick(WAIT);
  await button('Cancel').dblclick({ ...WAIT, position: { x: 50, y: 14 } });
  await press('Change Focus message composer shortcut');
  await page.keyboard.press('Alt+k');
  await chooseAgent('Claude');
  await press('Back to chat');
  await expectAgent('claude');

  await openSettings(page);
  await chooseAgent('Codex');
  await restart();
  await expectAgent('codex');
  await button(/^Account menu.*Ada/).waitFor(WAIT);
  await page.getByText('An old chat').waitFor(WAIT);
  expect(await page.locator('html').getAttribute('data-theme')).toBe('dark');
  await page.keyboard.press('Alt+k');
  await page.locator('[aria-label="Message"]:focus').waitFor(WAIT);
});

async function expectNoFindings(section: string) {
  for (const theme of ['light', 'dark']) {
    await page.evaluate(
      `for (const { dataset } of [document.documentElement, document.body]) dataset.theme = '${theme}'`,
    );
    expect(await findSeriousAccessibilityProblems(page), `${section}, ${theme}`).toEqual([]);
  }
}

it('every section of the settings can be opened with the keyboard, and has no serious accessibility problem', async () => {
  await openSettings(page);
  const list = page.getByRole('navigation', { name: 'Settings sections' });
  await list.locator(':focus').waitFor(WAIT);
  // Waits for the section "Billing", which appears once the account's plan has been loaded.
  await list.getByRole('button', { name: 'Billing' }).waitFor(WAIT);
  const sections = (await list.getByRole('button').allInnerTexts()).slice(1);
  for (const section of sections) {
    await page.keyboard.press('Enter');
    const heading = page.getByRole('heading', { level: 1 });
    await eventually(async () => expect(await heading.innerText()).toBe(section));
    await expectNoFindings(section);
    await page.keyboard.press('Tab');
  }
  expect(sections.length).toBeGreaterThan(5);
  await press('Billing');
  await press('Connect your AI');
  await page.locator('[aria-label="Bring your own AI"]:focus').waitFor(WAIT);
  await expectNoFindings('Bring your own AI');
});
