/*
 * Exercises sendMessage with stubs for the cloud service and the local agent runtime. The tests
 * check which of the two receives a command, which refusals come before any sending, and what
 * happens to an error from the local runtime. Each test passes the conversation that the page
 * holds, while `fresh` is what the cloud stub returns when sendMessage reads the conversation
 * again. The setup makes d1 the ID of this device, which decides whether a chat counts as hosted
 * here.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { RuntimeAdmissionError } from '../../services/cloud/errors/runtime-admission-error';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { loadDeviceIdentity } from '../../services/session/device-identity';
import { command } from '../actor/actor-records-fixture';
import { type MessageContext, sendMessage } from './send-message';

const HERE = { location: 'local', status: 'connected', device_id: 'd1', runtime_id: 'r1' } as const;

const hostedHere: Conversation = {
  id: 'c1',
  title: null,
  project_id: null,
  status: 'active',
  user_id: 'ada',
  host_runtime: HERE,
};
const inCloud: Conversation = {
  ...hostedHere,
  host_runtime: { location: 'cloud' },
  runtime_access: { placement: 'cloud', can_submit: true },
};
const elsewhere: Conversation = {
  ...hostedHere,
  host_runtime: { ...HERE, device_id: 'd2', runtime_id: 'r2' },
  runtime_access: { placement: 'device', can_submit: true },
};
const moving: Conversation = { ...hostedHere, runtime_access: { placement: 'transitioning' } };
/**
 * Without runtime access, the chat counts as remote but can't accept prompts, which leads to the
 * NOT_READY refusal.
 */
const unreachable: Conversation = { ...elsewhere, runtime_access: null };

const accepted = { status: 'accepted', command_id: 'm1', actor_sequence: 1 };
const stored = { command: { command_id: 'm1' }, actor_sequence: 1 };

/**
 * The stub looks this up at request time, so a test can assign it after the setup, but must do so
 * before sendMessage reads the conversation.
 */
let fresh: Conversation;
let service: ReturnType<typeof stubCloudService>;
beforeEach(async () => {
  service = stubCloudService(({ method }) => (method === 'POST' ? { stored } : fresh));
  service.bridge.answer(PROJECT_SOURCE_IPC.deviceIdentity, () => ({
    device_id: 'd1',
    origin_runtime_id: 'r1',
    suggested_name: 'Desk',
    platform: 'linux',
    runtime_generation: null,
  }));
  // As long as the device ID is null, sendMessage uses the held conversation without reading it
  // again. The identity must be loaded first, or the tests would never reach `fresh`.
  await loadDeviceIdentity(false);
});
afterEach(() => vi.unstubAllGlobals());

function send(held: Conversation, changes: Partial<MessageContext> = {}) {
  const road: MessageContext = {
    accountId: 'ada',
    arePreferencesResolved: true,
    heldConversation: () => held,
    presence: () => 'here',
    setConversation: () => {},
    onSending: () => {},
    sendHostMessage: vi.fn(async () => accepted as never),
    ...changes,
  };
  return { road, answer: sendMessage(() => road, command('m1', { author_id: 'ada' })) };
}

it('sends a message through the local agent runtime if the chat runs here, and otherwise through the cloud service', async () => {
  // A held chat that is hosted here needs no read before sending, so `fresh` can stay unset.
  const local = send(hostedHere);
  await local.answer;
  expect(local.road.sendHostMessage).toHaveBeenCalledOnce();
  expect(service.sent).toEqual([]);

  fresh = elsewhere;
  const remote = send(elsewhere);
  await remote.answer;
  expect(remote.road.sendHostMessage).not.toHaveBeenCalled();
  expect(service.sent.at(-1)?.body).toMatchObject({
    command: { command_id: 'm1', author_id: 'ada', content: 'Prompt m1' },
  });
});

const NOT_READY = 'This chat is not ready to receive messages. Check its connection and try again.';
const MOVING = 'This chat is moving between runtimes. Your draft is preserved.';

it.each<[string, Conversation, Partial<MessageContext>, string, boolean]>([
  ['the chat is moving', moving, {}, MOVING, true],
  ['the host cannot accept it', unreachable, {}, NOT_READY, true],
  [
    'the payment preferences are unknown',
    hostedHere,
    { arePreferencesResolved: false },
    'Wait for your funding preferences to load.',
    true,
  ],
  [
    'the account has changed',
    hostedHere,
    { presence: () => 'signed-out' },
    'Your account changed. Please send again.',
    false,
  ],
])('refuses a message with a clear error when %s', async (_, held, changes, message, retryable) => {
  // The moving and the unreachable chat aren't hosted here, so their refusal is based on this
  // copy. The other two cases throw before any read.
  fresh = held;
  const { road, answer } = send(held, changes);
  // Turns the rejection into a value for several checks. If the message were accepted, the result
  // would fail the class check below.
  const error = await answer.catch((refusal) => refusal);
  expect(error).toBeInstanceOf(RuntimeAdmissionError);
  expect(error).toMatchObject({ message, retryable });
  expect(road.sendHostMessage).not.toHaveBeenCalled();
  expect(service.lines()).not.toContain('POST /agents/conversation-actors/c1/commands');
});

it.each<[string, Conversation, string]>([
  ['the cloud', inCloud, 'in the cloud'],
  ['another device', elsewhere, 'on another device'],
])(
  'reports that the chat has moved to %s if the local agent runtime refuses a message',
  async (_, now, place) => {
    fresh = now;
    // The code only triggers a new read. The place in the message comes from the host in `fresh`,
    // so the same code can also lead to "on another device".
    const refused = Object.assign(new Error('No.'), { code: 'conversation_active_in_cloud' });
    const { answer } = send(hostedHere, { sendHostMessage: () => Promise.reject(refused) });
    await expect(answer).rejects.toMatchObject({
      message: `This chat now runs ${place}. Review your prompt before sending again.`,
      code: 'conversation_active_in_cloud',
      retryable: false,
    });
  },
);

it('if sending a message fails, the original error is thrown unless the chat has moved to the cloud', async () => {
  fresh = hostedHere;
  // The first code is in MOVED_CODES, so the chat is read again, but it still runs here and the
  // error is passed on. ECONNRESET isn't in that list and is rethrown without a read.
  for (const code of ['conversation_active_in_cloud', 'ECONNRESET']) {
    const failure = Object.assign(new Error('No.'), { code });
    const { answer } = send(hostedHere, { sendHostMessage: () => Promise.reject(failure) });
    await expect(answer).rejects.toBe(failure);
  }
});
