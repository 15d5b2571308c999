/*
 * Checks, against a running test service, that the last model of a chat influences the automatic
 * choice only for an account that takes part in it. The host fills a chat with commands, then both
 * accounts send the same choice request, so only the account can explain different answers.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestService, type TestCaller, type TestService } from '../test-service';

let service: TestService;
beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());

it('automatic model selection considers the last model of a chat only if the user takes part in the chat', async () => {
  const host = await service.signIn('host');
  const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
  // The two sends name different models, so the later one, Claude Sonnet, has to win over GPT-6
  // Luna.
  for (const model_id of ['openai_gpt_6_luna', 'anthropic_claude_sonnet_5_5']) {
    const [provider = ''] = model_id.split('_');
    const command = { command_id: model_id, kind: 'send', content: 'Plan it' };
    const metadata = { model_selection: { provider, model_id } };
    await host.json('POST', `/agents/conversation-actors/${id}/commands`, {
      command: { ...command, metadata },
    });
  }
  // The newest command carries no selection. The lookup must skip it and still find Sonnet.
  await host.json('POST', `/agents/conversation-actors/${id}/commands`, {
    command: { command_id: 'without a choice', kind: 'send', content: 'Go on', metadata: {} },
  });
  const key = { validation_status: 'valid' };
  const providers = JSON.stringify({ anthropic: key, openai: key });
  const chosenFor = async (caller: TestCaller) => {
    const answer = await caller.json<{ model_selection: { model_id: string } }>(
      'POST',
      '/config/model-routing/local-choice',
      {
        conversation_id: id,
        prompt: 'Do it',
        current_selection: { provider: 'openai', model_id: 'openai_gpt_6_1_sol' },
      },
      { 'X-Vostrel-Provider-State': Buffer.from(providers).toString('base64url') },
    );
    return answer.model_selection.model_id;
  };
  expect(await chosenFor(host)).toBe('anthropic_claude_sonnet_5_5');
  // Nothing here adds this account to the chat, so it is treated as a new one: “Do it” counts as
  // work and gets the first OpenAI model.
  expect(await chosenFor(await service.signIn('collaborator'))).toBe('openai_gpt_6_1_sol');
});
