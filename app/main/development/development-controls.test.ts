/*
 * Tests control over standard input and the simulated agent runtime, both against the fake desktop
 * shell. The first test writes requests to an in-memory stream and waits for each answer before it
 * sends the next request. The second calls the registered handlers and depends on how many prompts
 * were submitted before.
 */
import { PassThrough } from 'node:stream';
import { expect, it, vi } from 'vitest';
import { sidecarChannels } from '../../shared/channels/backend';
import { credentialChannels } from '../../shared/channels/credentials';
import type { PromptSubmissionPayload } from '../../shared/prompt-submission';
import { createFakeDesktopShell } from '../../shell/fake';
import { setupHeadlessOutageControl } from './headless-control';
import { setupMockedE2eRuntimeIpc } from './mocked-runtime';

const ON = { VOSTREL_RUN_MODE: 'development', VOSTREL_HEADLESS_OUTAGE_CONTROL: '1' };

it('tests can control the application through its standard input, but receive no access tokens', async () => {
  const shell = createFakeDesktopShell();
  const window = shell.windows.create({ title: 'Vostrel', width: 1200, height: 800 });
  const input = new PassThrough();
  const output = new PassThrough();
  const requestShutdown = vi.fn();
  const options = {
    application: shell.application,
    getMainWindow: () => window,
    requestShutdown,
    input,
    output,
  };
  // With an empty environment, setup returns before it reads the input, so the next call creates
  // the only reader of this stream.
  expect(setupHeadlessOutageControl({ ...options, env: {} })).toBeUndefined();
  setupHeadlessOutageControl({ ...options, env: ON });

  const ask = async (request: unknown) => {
    input.write(`${typeof request === 'string' ? request : JSON.stringify(request)}\n`);
    // Takes the first line of one chunk as the answer, so requests must be sent one at a time.
    const [line] = await new Promise<string[]>((resolve) =>
      output.once('data', (data) => resolve(String(data).split('\n'))),
    );
    return JSON.parse(line?.replace(/^VOSTREL_HEADLESS_OUTAGE_RESULT:/, '') ?? '');
  };

  const bootstrap = { id: 'a-1', action: 'bootstrap', args: [] };
  // The error names the action because the ID and the action were already accepted when the call
  // failed.
  expect(await ask(bootstrap)).toEqual({ id: 'a-1', error: 'bootstrap_failed' });
  await window.contents.load('https://app/');
  // The page's answer contains a token, but the reply may contain only the status.
  window.contents.answerScript = () => ({ status: 'authenticated', accessToken: 'secret' });
  expect(await ask(bootstrap)).toEqual({ id: 'a-1', result: { status: 'authenticated' } });

  // An ID of 65 characters exceeds the limit of 64, so the answer has an empty ID. `toString` is
  // inherited by objects but isn't a listed action. Three arguments exceed the limit of two, which
  // is checked after the action, hence `status_failed`.
  for (const [request, answer] of [
    ['no json', { id: '', error: 'request_failed' }],
    [
      { id: 'a'.repeat(65), action: 'status' },
      { id: '', error: 'request_failed' },
    ],
    [
      { id: 'b', action: 'toString', args: [] },
      { id: 'b', error: 'request_failed' },
    ],
    [
      { id: 'b', action: 'status', args: [1, 2, 3] },
      { id: 'b', error: 'status_failed' },
    ],
  ] as const) {
    expect(await ask(request)).toEqual(answer);
  }
  expect(await ask({ id: 'z', action: 'shutdown' })).toEqual({ id: 'z', result: true });
  await vi.waitFor(() => expect(requestShutdown).toHaveBeenCalledOnce());
});

it('the simulated agent runtime returns predictable results for API keys and prompts', async () => {
  const shell = createFakeDesktopShell();
  setupMockedE2eRuntimeIpc(shell.channels, () => null, {
    VOSTREL_RUN_MODE: 'development',
    VOSTREL_E2E_MOCK_RUNTIME_READY: '1',
  });
  const validate = (apiKey: string) =>
    shell.call(credentialChannels.validateProvider, { provider: 'openai', apiKey });
  // This key contains both words, and the check for "timeout" comes first.
  expect(await validate('timeout-rejected')).toMatchObject({ status: 'unverified' });
  expect(await validate('rejected')).toMatchObject({ message: 'OpenAI rejected this key.' });
  expect(await validate('fine')).toMatchObject({ is_valid: true });
  await expect(validate('offline')).rejects.toThrow('Injected validation outage');

  const submit = () =>
    shell.call(sidecarChannels.submitPrompt, { message: 'Hello' } as PromptSubmissionPayload);
  // The payload has no `clientMessageId`, so the ID is made from the count of recorded prompts,
  // which starts at 1.
  expect(await submit()).toMatchObject({ commandId: 'mocked-e2e-client-1', actorSequence: 1 });
  expect(await submit()).toMatchObject({ commandId: 'mocked-e2e-client-2', actorSequence: 2 });
});
