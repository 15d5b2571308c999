import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { OPENROUTER_CREDITS_REQUIRED } from '../app/shared/user-messages';
import { WAIT } from './eventually';
import { signIn } from './signed-in-window';
import { SimulatedAccounts } from './simulated-accounts';
import { SimulatedProviders } from './simulated-providers';
import { WorkingApplication } from './working-application';

const ANTHROPIC_KEY = 'sk-ant-key-of-the-user-1234';
const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

const GPT = { provider: 'openai', model_id: 'openai_gpt_6_1_sol' };
const ROUTED = { provider: 'openrouter', model_id: 'openrouter_claude_opus_5_5' };

let providers: SimulatedProviders;
let accounts: SimulatedAccounts;
let working: WorkingApplication;

beforeAll(async () => {
  providers = new SimulatedProviders(({ url }) => ({ text: `Good day from ${url}` }));
  const models = await providers.start();
  accounts = new SimulatedAccounts(models.VOSTREL_OPENAI_URL);
  const env = { ...models, ...(await accounts.start()) };
  working = await WorkingApplication.start(undefined, env);
});
beforeEach(() => working.application.logOutputOnFailure());
afterAll(async () => {
  await working.stop();
  providers.stop();
  accounts.stop();
});

async function answerTo(message: string, model: typeof CLAUDE): Promise<string> {
  const conversation = await working.newChat('full_access', model);
  expect(await working.submit(conversation, message, message, model)).toMatchObject({
    success: true,
  });
  const path = `/agents/conversation-actors/${conversation}/projection?limit=5`;
  return vi.waitFor(async () => {
    const projection = await working.ask('GET', path);
    expect(projection.commands).toMatchObject([
      { state: expect.stringMatching('processed|failed') },
    ]);
    return JSON.stringify(projection);
  }, WAIT);
}

/** Connects an account in the same way as the settings page does, and confirms the connection in the browser. */
async function connect(family: string): Promise<object> {
  const connected = working.call(`${family}.connect`);
  const address = await Promise.race([working.application.openedAddress(), connected]);
  expect(await accounts.confirmConnection(String(address))).toMatch('Return to Vostrel');
  return connected;
}

/**
 * Checks that no file and no log contains the secrets. The files with ChatGPT's tokens are an exception, because the
 * agent runtime needs them.
 */
async function expectNoSecrets(secrets: string[]): Promise<void> {
  for (const secret of secrets) expect(working.application.output).not.toContain(secret);
  for (const [path, content] of await working.application.files()) {
    if (path.includes('/codex-oauth/')) continue;
    for (const secret of secrets) expect(content.includes(secret), path).toBe(false);
  }
}

async function saveKey(provider: string, apiKey: string): Promise<void> {
  const check = await working.call('credentials.validateProvider', { provider, apiKey });
  expect(check).toMatchObject({ provider, is_valid: true, status: 'valid' });
  const validation = {
    redacted_label: check.redacted_label,
    validation_status: check.status,
    last_validated_at: check.checked_at,
  };
  const keys = { [`${provider}_api_key`]: apiKey };
  const saved = await working.call('credentials.saveApiKeys', keys, { [provider]: validation });
  expect(saved).toEqual({ success: true });
}

it('a saved API key is used, also after a restart, until it is deleted', async () => {
  expect(await answerTo('Before', CLAUDE)).toContain('Missing Anthropic API key');
  await saveKey('anthropic', ANTHROPIC_KEY);
  expect(await answerTo('Hello', CLAUDE)).toContain('Good day from /anthropic');
  expect(providers.requests.at(-1)?.headers['x-api-key']).toBe(ANTHROPIC_KEY);

  // Sends a request with a forged header that claims that another account is connected. The cloud service must trust
  // only what the application reports.
  const forged = Buffer.from(JSON.stringify({ google: { redacted_label: 'forged' } }));
  const readiness = await working.page.evaluate(`(async () => {
    const { accessToken } = await DesktopBridge.auth.getSession();
    const headers = {
      Authorization: 'Bearer ' + accessToken,
      'X-Vostrel-Provider-State': '${forged.toString('base64url')}',
    };
    const url = '${working.cloud.address}/config/credentials/readiness';
    return (await fetch(url, { headers })).json();
  })()`);
  expect(readiness).toMatchObject({ active_coding_source: 'account-anthropic' });

  await working.application.stop();
  await working.restart();
  expect(await answerTo('Hello again', CLAUDE)).toContain('Good day from /anthropic');

  expect(await working.call('credentials.deleteApiKey', 'anthropic')).toEqual({ success: true });
  expect(await answerTo('After', CLAUDE)).toContain('Missing Anthropic API key');

  await expectNoSecrets([ANTHROPIC_KEY]);
});

it('the models of a connected AI provider account can be used until the account is disconnected', async () => {
  expect(await connect('credentials.codexOAuth')).toMatchObject({
    connected: true,
    accountLabel: 'ChatGPT account •••7890',
    planType: 'plus',
  });
  expect(await answerTo('Hello', GPT)).toContain('Good day from /openai');
  expect(providers.requests.at(-1)?.headers['chatgpt-account-id']).toBe('chatgpt-account-7890');
  expect(await connect('credentials.openRouterOAuth')).toMatchObject({
    connected: true,
    validationStatus: 'valid',
  });
  expect(await answerTo('Hello', ROUTED)).toContain('Good day from /openrouter');

  accounts.credits = 0;
  expect(await working.call('credentials.openRouterOAuth.status')).toMatchObject({
    connected: true,
    connectionError: OPENROUTER_CREDITS_REQUIRED,
  });
  await expectNoSecrets(accounts.secrets);
  for (const name of ['codexOAuth', 'openRouterOAuth']) {
    expect(await working.call(`credentials.${name}.disconnect`)).toMatchObject({
      connected: false,
    });
  }
  expect(await answerTo('After', GPT)).toContain('Missing OpenAI API key');
});

it('agents use Google Drive, and the user has to allow each call', async () => {
  const file = { id: 'f1', name: 'Plan', mimeType: 'text/plain', content: 'old' };
  accounts.files.set(file.id, file);
  expect(await connect('googleDrive')).toMatchObject({
    success: true,
    connections: [{ googleAccountEmail: 'g-1@example.com' }],
  });
  const conversation = await working.newChat();
  await working.submit(conversation, 'use google_drive_list {}');
  await working.allow('Allow list files');
  await vi.waitFor(() => expect(accounts.at('/drive/v3/files')).toHaveLength(1), WAIT);

  const remove = 'use google_drive_delete {"file_id": "f1", "permanent": true}';
  await working.submit(conversation, remove);
  const { reason, requestId } = await working.question();
  expect(reason).toContain('This permanently deletes the file and cannot be undone.');
  const refusal = { requestId, allowed: false, reason: '', choiceId: '' };
  await working.call('respondToPermission', requestId, conversation, refusal);
  const path = `/agents/conversation-actors/${conversation}/projection?limit=5`;
  await vi.waitFor(async () => {
    const { commands } = await working.ask('GET', path);
    expect(commands).toMatchObject([{ state: 'processed' }, { state: 'processed' }]);
  }, WAIT);
  expect(accounts.files.get('f1')).toEqual(file);

  await working.submit(conversation, remove, 'again');
  await working.allow('Permanently delete “Plan”');
  await vi.waitFor(() => expect(accounts.files.has('f1')).toBe(false), WAIT);
  await expectNoSecrets(accounts.secrets);
});

// This must be the last test, because it signs in another user.
it("signing out while an account is being connected doesn't connect it for the next user", async () => {
  const connected = working.call('credentials.codexOAuth.connect').catch(String);
  const address = await working.application.openedAddress();
  await working.call('auth.logout');
  expect(await connected).toContain('Codex OAuth');
  await expect(accounts.confirmConnection(address)).rejects.toThrow('fetch failed');
  await signIn(working.application, working.cloud, 'collaborator');
  await vi.waitFor(async () => {
    expect(await working.call('auth.getSession')).toMatchObject({ status: 'authenticated' });
  }, WAIT);
  const status = await working.call('credentials.codexOAuth.status');
  expect(status).toMatchObject({ connected: false });
  expect(await connect('credentials.codexOAuth')).toMatchObject({ connected: true });
});
