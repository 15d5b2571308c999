import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WAIT } from './eventually';
import { LoopbackProviders } from './loopback-providers';
import { WorkingApplication } from './working-application';

const ANTHROPIC_KEY = 'sk-ant-key-of-the-user-1234';
const CLAUDE = { provider: 'anthropic', model_id: 'anthropic_claude_opus_5_5' };

let providers: LoopbackProviders;
let working: WorkingApplication;

beforeEach(async () => {
  providers = new LoopbackProviders(({ url }) => ({ text: `Good day from ${url}` }));
  working = await WorkingApplication.start(undefined, await providers.start());
}, 120_000);
afterEach(async () => {
  await working.stop();
  providers.stop();
});

/** What the agent says to a prompt in a chat of its own. */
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

it('a saved key is answered by its provider, also after a restart, until it is deleted', async () => {
  expect(await answerTo('Before', CLAUDE)).toContain('Missing Anthropic API key');
  await saveKey('anthropic', ANTHROPIC_KEY);
  expect(await answerTo('Hello', CLAUDE)).toContain('Good day from /anthropic');
  expect(providers.requests.at(-1)?.headers['x-api-key']).toBe(ANTHROPIC_KEY);

  await working.application.stop();
  await working.restart();
  expect(await answerTo('Hello again', CLAUDE)).toContain('Good day from /anthropic');

  expect(await working.call('credentials.deleteApiKey', 'anthropic')).toEqual({ success: true });
  expect(await answerTo('After', CLAUDE)).toContain('Missing Anthropic API key');

  expect(working.application.output).not.toContain(ANTHROPIC_KEY);
  for (const [path, content] of await working.application.files()) {
    expect(content.includes(ANTHROPIC_KEY), path).toBe(false);
  }
}, 120_000);
