import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PermissionBroker } from 'vostrel-sidecar-runtime/services/permission-broker';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import { createAskHost } from './ask-host';

const broker = new PermissionBroker<PermissionPrompt, PermissionDecision>();
const QUESTION = {
  ...{ conversationId: 'c', guestId: 'colin', operationName: 'git.push', projectPath: '/shop' },
  ...{ description: 'Push the branch', target: 'main', reason: '', patch: '' },
};
let people: object[];
let life: AbortController;
const ask = () =>
  createAskHost({ apiBaseUrl: 'http://cloud', getAccessToken: () => 'token', broker })(
    QUESTION,
    life.signal,
  );
const asked = async () => {
  await vi.advanceTimersByTimeAsync(10);
  return broker.snapshot().prompts;
};

beforeEach(() => {
  vi.useFakeTimers();
  life = new AbortController();
  people = [{ user_id: 'colin', display_name: 'Colin', email: 'colin@example.com' }];
  vi.stubGlobal('fetch', async () => Response.json(people));
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('names whoever asks, and takes one answer for this one thing', async () => {
  const answer = ask();
  const [prompt] = await asked();
  expect(prompt).toMatchObject({
    ...{ askedBy: 'Colin (colin@example.com)', description: 'Push the branch', target: 'main' },
    choices: [{ choiceId: 'allow_once', grantScope: 'once' }],
  });
  const requestId = prompt?.requestId ?? '';
  const decision = { requestId, allowed: true, reason: '', choiceId: 'allow_once' };
  await broker.claim(requestId)?.settleLocally?.(decision);
  expect(await answer).toBe(true);
});

it.each([
  ['he leaves the chat', () => people.splice(0)],
  ['nobody waits for the answer any more', () => life.abort()],
])('withdraws the question when %s', async (_, change) => {
  const answer = ask();
  expect(await asked()).toHaveLength(1);
  change();
  await vi.advanceTimersByTimeAsync(4000);
  expect(await answer.catch(() => false)).toBe(false);
  expect(await asked()).toEqual([]);
});
