/*
 * Checks how the host is asked about a collaborator's action, using a real permission broker, fake
 * timers and a stubbed fetch that plays the cloud service. The tests start a question, change the
 * participants, the chat or the abort signal while it is open, and then advance the clock so that
 * the change is noticed. They share one broker, so a question left open by one test would show up
 * in the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PermissionBroker } from 'vostrel-sidecar-runtime/services/permission-broker';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import { createCollaboratorPermissionPrompt } from './host-permission-requester';

const broker = new PermissionBroker<PermissionPrompt, PermissionDecision>();
const QUESTION = {
  conversationId: 'c',
  guestId: 'colin',
  operationName: 'git.push',
  projectPath: '/shop',
  description: 'Push the branch',
  target: 'main',
  reason: '',
  patch: '',
};
let people: object[];
/**
 * An empty map stands for a removed chat, for which the stub answers 404 at both addresses.
 */
const chat = new Map<'status', string>();
let life: AbortController;
const ask = () =>
  createCollaboratorPermissionPrompt({
    apiBaseUrl: 'http://cloud',
    getAccessToken: () => 'token',
    broker,
  })(QUESTION, life.signal);
/**
 * Moves the clock a little so that the stubbed reads can finish and the prompt reaches the broker
 * before the snapshot is taken.
 */
const asked = async () => {
  await vi.advanceTimersByTimeAsync(10);
  return broker.snapshot().prompts;
};

beforeEach(() => {
  vi.useFakeTimers();
  life = new AbortController();
  people = [{ user_id: 'colin', display_name: 'Colin', email: 'colin@example.com' }];
  chat.set('status', 'active');
  // Reads `people` and `chat` at call time, so changes made in the middle of a test affect the
  // next poll.
  vi.stubGlobal('fetch', async (address: string) => {
    if (chat.size === 0) return Response.json({}, { status: 404 });
    return Response.json(address.endsWith('/participants') ? people : Object.fromEntries(chat));
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('a permission request for a host action names the collaborator, and offers only “Allow once”', async () => {
  const answer = ask();
  const [prompt] = await asked();
  expect(prompt).toMatchObject({
    askedBy: 'Colin (colin@example.com)',
    description: 'Push the branch',
    target: 'main',
    choices: [{ choiceId: 'allow_once', grantScope: 'once' }],
  });
  const requestId = prompt?.requestId ?? '';
  const decision = { requestId, allowed: true, reason: '', choiceId: 'allow_once' };
  // Plays the host's click: claims the prompt from the broker, then settles it with the decision.
  await broker.claim(requestId)?.settleLocally?.(decision);
  expect(await answer).toBe(true);
});

it.each([
  ['he leaves the chat', () => people.splice(0)],
  ['the host removes the chat', () => chat.clear()],
  ['nobody waits for the answer any more', () => life.abort()],
])('withdraws the question to the host when %s', async (_, change) => {
  const answer = ask();
  expect(await asked()).toHaveLength(1);
  change();
  await vi.advanceTimersByTimeAsync(4000);
  // An aborted question may reject instead of resolving, so a rejection counts as a refusal here.
  expect(await answer.catch(() => false)).toBe(false);
  expect(await asked()).toEqual([]);
});

it("a collaborator's request is rejected when the chat is archived, even while the host is being asked", async () => {
  // The catch is attached at once, because the rejection comes while the clock is being advanced
  // and would otherwise be reported as unhandled.
  const answer = ask().catch((error: Error) => error.message);
  expect(await asked()).toHaveLength(1);
  chat.set('status', 'archived');
  await vi.advanceTimersByTimeAsync(4000);
  expect(await answer).toContain('This chat is archived.');
  // Asks again in a chat that is archived from the start, which must fail without opening a
  // prompt.
  await expect(ask()).rejects.toThrow('This chat is archived.');
  expect(await asked()).toEqual([]);
});
