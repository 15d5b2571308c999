/*
 * Tests the model routes through a Hono app in memory, without a database or real credentials. A
 * small middleware supplies the caller and body, a map stands in for the stored last selections,
 * and helpers encode credentials into the headers that the desktop application would send. A
 * request thus passes through header decoding, filtering and choice before its JSON answer is
 * compared. One table at the end calls the prompt classifier directly.
 */
import { Hono } from 'hono';
import { describe, expect, it } from 'vitest';
import { createErrorResponse } from '../error-response';
import type { CloudEnvironment } from '../service-module';
import { MODEL_CATALOG, type ModelSelection } from './model-catalog';
import { classifyPromptAsQuestionOrWork } from './model-routing';
import { createModelModule } from './models';

const app = new Hono<CloudEnvironment>();
app.onError(createErrorResponse);
// Has to be registered before the routes, because Hono runs handlers in the order of registration
// and the routes read the caller from the context.
app.use(async (c, next) => {
  c.set('body', Buffer.from(await c.req.arrayBuffer()));
  c.set('caller', { userId: 'ann', sessionId: 's' });
  await next();
});
/**
 * Shared by the tests below, which use different conversation ids so that they don't affect each
 * other.
 */
const lastSelections = new Map<string, ModelSelection>();
createModelModule({
  // Enables the whole catalog, so only the credentials limit what a test can get. The rehearsal
  // model is enabled too, but routing leaves it out.
  enabledModels: () => MODEL_CATALOG.map((model) => model.id),
  lastSelection: (_, conversationId) => lastSelections.get(conversationId) ?? null,
}).routes?.(app);

const header = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url');
/**
 * The spread comes last, so a test can override the valid status.
 */
const key = (rest = {}) => ({ validation_status: 'valid', redacted_label: '••1', ...rest });
/**
 * The schema requires both objects, but replaces a missing flag such as “valid” with false.
 */
const machine = (codex = {}, claude = {}) =>
  header({ claude: { detected: false, ...claude }, codex: { detected: false, ...codex } });

/**
 * Sends a POST if there is a body and a GET otherwise. The status isn't checked, so that tests can
 * also inspect error answers.
 */
async function ask<Answer>(path: string, headers: Record<string, string>, body?: unknown) {
  const response = await app.request(path, {
    method: body ? 'POST' : 'GET',
    headers,
    body: JSON.stringify(body),
  });
  return (await response.json()) as Answer;
}

describe('the check for connected AI providers', () => {
  // A Claude sign-in found on the computer doesn't make the user ready, but a connected ChatGPT
  // subscription does. In the last row, “%%%” decodes to nothing that JSON.parse accepts, so the
  // machine state falls back to its empty default while the key from the other header still
  // counts.
  it.each([
    ['no credentials', {}, undefined, { ready: false, source: 'none' }],
    [
      'an invalid key',
      { openai: key({ validation_status: 'invalid' }) },
      undefined,
      { ready: false, source: 'none' },
    ],
    ['a key', { openai: key() }, undefined, { ready: true, source: 'account-openai' }],
    [
      'only a sign-in found on the computer',
      {},
      machine({}, { detected: true, valid: true }),
      { ready: false, source: 'none' },
    ],
    [
      'a ChatGPT subscription',
      {},
      machine({ subscription_connected: true }),
      { ready: true, source: 'machine-codex' },
    ],
    ['an unreadable header', { openai: key() }, '%%%', { ready: true, source: 'account-openai' }],
  ])('returns the correct result with %s', async (_, providers, machineState, expected) => {
    const answer = await ask<Record<string, unknown>>('/config/credentials/readiness', {
      'X-Vostrel-Provider-State': header(providers),
      ...(machineState ? { 'X-Vostrel-Machine-State': machineState } : {}),
    });
    expect({ ready: answer.conversation_ready, source: answer.active_coding_source }).toEqual(
      expected,
    );
    // The machine state must be complete even in the rows that send no machine header.
    expect(answer).toMatchObject({
      machine: { codex: { subscription_connected: expect.any(Boolean) } },
    });
  });

  it('marks a model as unavailable if the user’s API key has no access to the model', async () => {
    const { model_catalog } = await ask<{
      model_catalog: { model_id: string; provider: string; available: boolean }[];
    }>('/config/credentials/providers', {
      'X-Vostrel-Provider-State': header({
        openai: key({ available_model_ids: ['gpt-6.1-terra'] }),
        anthropic: key({ available_model_ids: null }),
      }),
    });
    const available = (provider: string) =>
      model_catalog.filter((model) => model.provider === provider && model.available);
    // The key lists the provider's API name, whereas the answer contains the catalog id.
    expect(available('openai').map((model) => model.model_id)).toEqual(['openai_gpt_6_1_terra']);
    // Null means no restriction, so all three Claude models of the catalog are available.
    expect(available('anthropic')).toHaveLength(3);
  });
});

describe('automatic model choice', () => {
  // Sonnet is neither the first nor the last Claude model, so the answers below show that only the
  // provider of this selection counts for a new chat.
  const current_selection = { provider: 'anthropic', model_id: 'anthropic_claude_sonnet_5_5' };
  // The default id must stay absent from the map, because that is what makes the chat new.
  const choose = (prompt: string, headers: Record<string, string>, conversation_id = 'new') =>
    ask<Record<string, unknown>>('/config/model-routing/local-choice', headers, {
      conversation_id,
      prompt,
      current_selection,
      classifier: 'jev',
    });
  const withKeys = {
    'X-Vostrel-Provider-State': header({ anthropic: key(), openai: key() }),
  };

  it('chooses a strong or fast model of the current provider, depending on the prompt', async () => {
    expect(await choose('Redesign the whole billing system', withKeys)).toMatchObject({
      model_selection: { model_id: 'anthropic_claude_opus_5_5', effort: 'high' },
      coding_executor: 'claude',
      credential_provider: 'anthropic',
      routing_classifier: 'jev',
    });
    // The prompt has the form of a small question and contains no word that suggests work, so the
    // last Claude model is chosen, with low effort.
    expect(await choose('What does this file do?', withKeys)).toMatchObject({
      model_selection: { model_id: 'anthropic_claude_haiku_5_5', effort: 'low' },
    });
  });

  it('keeps the model of the chat’s last turn as long as it is available', async () => {
    const last = { provider: 'openai', model_id: 'openai_gpt_6_1_sol', effort: 'xhigh' } as const;
    lastSelections.set('planned', last);
    expect(await choose('Do it', withKeys, 'planned')).toMatchObject({ model_selection: last });
    const onlyClaude = { 'X-Vostrel-Provider-State': header({ anthropic: key() }) };
    // The last model needs an OpenAI key, which is missing here. The choice returns to the current
    // provider, and although the prompt is a small question, the chat isn't new, so it gets Opus
    // instead of Haiku.
    expect(await choose('What is next?', onlyClaude, 'planned')).toMatchObject({
      model_selection: { model_id: 'anthropic_claude_opus_5_5' },
    });
  });

  it('switches from a fast to a strong model when the user asks a question first and then gives a task', async () => {
    const small = {
      provider: 'anthropic',
      model_id: 'anthropic_claude_haiku_5_5',
      effort: 'low',
    } as const;
    lastSelections.set('asked', small);
    // Another small question gives no reason to switch, so the model and its low effort stay.
    expect(await choose('What is a monad?', withKeys, 'asked')).toMatchObject({
      model_selection: small,
    });
    expect(await choose('Do it', withKeys, 'asked')).toMatchObject({
      model_selection: { model_id: 'anthropic_claude_opus_5_5', effort: 'high' },
    });
    // Low effort on the fastest model is the sign that a chat began with a small question. With
    // high effort, Haiku counts as a deliberate choice and is kept even for work.
    lastSelections.set('asked', { ...small, effort: 'high' });
    expect(await choose('Do it', withKeys, 'asked')).toMatchObject({
      model_selection: { model_id: small.model_id },
    });
  });

  it('fails if the last check of the user’s ChatGPT subscription is more than five minutes old', async () => {
    // The subscription is the only credential, so the OpenAI models are the only eligible ones,
    // even though the current selection is from Anthropic.
    const withPlan = (minutes: number) => ({
      'X-Vostrel-Machine-State': machine({
        subscription_connected: true,
        available_model_ids: null,
        checked_at: new Date(Date.now() - minutes * 60_000).toISOString(),
      }),
    });
    // Six and four minutes lie on either side of the limit, with enough distance that the running
    // time of the test doesn't matter.
    expect(await choose('Hello', withPlan(6))).toMatchObject({
      error_code: 'subscription_check_expired',
    });
    expect(await choose('Hello', withPlan(4))).toMatchObject({ credential_provider: 'openai' });
  });

  it('is unavailable until the user has connected a provider', async () => {
    const path = '/config/model-routing/local-availability';
    const isOff = { error_code: 'auto_routing_disabled' };
    // Without headers, no model is accessible, and both routes fail in the same way before they
    // look at enabled models.
    expect(await ask(path, {}, { current_selection })).toMatchObject(isOff);
    expect(await choose('Hello', {})).toMatchObject(isOff);
    expect(await ask(path, withKeys, { current_selection })).toMatchObject({ available: true });
  });

  // “What is wrong…” has the form of a question, but “wrong” suggests work. An attachment also
  // rules out a small question, and so does text after the first question mark. The German
  // question doesn't match the English pattern and counts as work.
  it.each([
    ['What is a monad?', 0, 'question'],
    ['Where is the parser?', 0, 'question'],
    ['What is wrong with the parser?', 0, 'work'],
    ['What is in this picture?', 1, 'work'],
    ['Port the parser to Rust', 0, 'work'],
    ['Do it', 0, 'work'],
    ['Go on', 0, 'work'],
    ['Was macht diese Datei?', 0, 'work'],
    ['What is this? Rewrite it in Go.', 0, 'work'],
  ])('classifies “%s” with %i attachments as %s', (prompt, attachments, category) =>
    expect(classifyPromptAsQuestionOrWork(prompt, attachments)).toBe(category),
  );
});
