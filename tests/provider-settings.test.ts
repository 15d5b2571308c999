import { afterEach, beforeEach, expect, it } from 'vitest';
import { findSeriousAccessibilityProblems } from './accessibility-problems';
import { WAIT } from './eventually';
import { sendPrompt } from './send-prompt';
import { chooseInAccountMenu } from './sidebar-steps';
import { signIn } from './signed-in-window';
import { SimulatedAccounts } from './simulated-accounts';
import { SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const KEY = 'sk-ant-key-of-the-user-1234';

let providers: SimulatedProviders;
let accounts: SimulatedAccounts;
let working: WorkingApplication;

beforeEach(async () => {
  providers = new SimulatedProviders(({ url }) => ({ text: `Good day from ${url}` }));
  const models = await providers.start();
  accounts = new SimulatedAccounts(models.VOSTREL_OPENAI_URL);
  working = await WorkingApplication.start(undefined, { ...models, ...(await accounts.start()) });
});
afterEach(async () => {
  await working.stop();
  providers.stop();
  accounts.stop();
});

const button = (name: string) => working.page.getByRole('button', { name, exact: true });
const saysText = (text: string) => working.page.getByText(text).first().waitFor(WAIT);

async function openKeys(): Promise<void> {
  await chooseInAccountMenu(working.page, 'Settings');
  await button('Billing').click(WAIT);
  await button('Connect your AI').click(WAIT);
}

/** Sends a prompt in a new chat with the preselected model, and checks the answer. */
async function expectAnswer(prompt: string, model: string, answer: string): Promise<void> {
  await button('New chat inside this project').click(WAIT);
  await working.page.getByRole('heading', { name: /you want to build/ }).waitFor(WAIT);
  await button(model).waitFor(WAIT);
  await sendPrompt(working.page, prompt);
  await saysText(answer);
}

const keyField = () => working.page.getByRole('textbox', { name: 'Anthropic API key' });
const account = (name: string) => working.page.getByRole('group', { name });

/** Clicks "Connect" next to an account, and confirms the connection in the browser. */
async function connect(name: string): Promise<void> {
  const row = account(name);
  await row.getByRole('button', { name: 'Connect' }).click(WAIT);
  await accounts.confirmConnection(await working.application.openedAddress());
  await row.getByRole('button', { name: 'Disconnect' }).waitFor(WAIT);
  await row.getByText('Vostrel is connected to').waitFor(WAIT);
}

it('a prompt uses the API key or account that was added last', async () => {
  await expectAnswer('Before', 'Rehearsal (no AI)', 'I am the built-in rehearsal model.');
  await openKeys();
  const field = keyField();
  await field.fill('sk-ant-refused', WAIT);
  await field.press('Enter');
  await saysText('Anthropic did not accept the key.');
  expect(await field.inputValue()).toBe('sk-ant-refused');
  expect(await findSeriousAccessibilityProblems(working.page)).toEqual([]);

  await field.fill(KEY);
  await field.press('Enter');
  await working.page.getByRole('img', { name: 'Anthropic API key is valid' }).waitFor(WAIT);
  await expect.poll(() => field.inputValue()).toBe('');
  await button('Back to chat').click();
  await expectAnswer('With a key', 'Auto', 'Good day from /anthropic');

  await working.application.stop();
  await working.restart();
  await expectAnswer('After a restart', 'Auto', 'Good day from /anthropic');

  await openKeys();
  await button('Remove Anthropic API key').click(WAIT);
  await button('Remove key').click(WAIT);
  await saysText('Anthropic API key removed.');
  await button('Back to chat').click();
  await expectAnswer('Without the key', 'Rehearsal (no AI)', 'I am the built-in rehearsal model.');

  await openKeys();
  await connect('ChatGPT');
  expect(await findSeriousAccessibilityProblems(working.page)).toEqual([]);
  await button('Back to chat').click();
  await expectAnswer('With ChatGPT', 'Auto', 'Good day from /openai');
  await openKeys();
  await account('ChatGPT').getByRole('button', { name: 'Disconnect' }).click();
  await connect('OpenRouter');
  await button('Back to chat').click();
  await expectAnswer('With OpenRouter', 'Auto', 'Good day from /openrouter');

  expect(working.application.output).not.toContain(KEY);
  for (const [path, content] of await working.application.files()) {
    expect(content.includes(KEY), path).toBe(false);
  }
});

it("the settings don't show the previous user's keys and accounts to the next user", async () => {
  await openKeys();
  await connect('ChatGPT');
  await keyField().fill(KEY);
  await keyField().press('Enter');
  await saysText('Anthropic API key saved.');
  await keyField().fill('half a key');

  await working.call('auth.logout');
  await signIn(working.application, working.cloud, 'collaborator');
  await openKeys();
  await expect.poll(() => keyField().inputValue()).toBe('');
  expect(await keyField().getAttribute('placeholder')).toBe('sk-ant-...');
  await account('ChatGPT').getByText('Use your ChatGPT account').waitFor(WAIT);
});
