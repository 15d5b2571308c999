/*
 * Checks which obstacle wins when a prompt can't be sent, and what it prevents. Each entry in
 * CASES describes a situation, from which the placement fixture builds the `place` and to which
 * the other facts are added. The first result of listSendObstacles is then compared with the
 * expected text and effect, and the functions that give block and delay reasons must agree with
 * it. A second table lists chats for which there must be no obstacle at all.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  blocked,
  createRuntimeAccessFixture,
  noWorkspace,
  type RuntimeAccessOverrides,
  shared,
  sleeping,
  stubDeviceIdentity,
} from '../runtime/placement-fixture';
import {
  getSendBlockReason,
  getSendDelayReason,
  getTypingBlockReason,
  listSendObstacles,
  type Obstacle,
  type SendConditions,
} from './send-obstacles';

beforeEach(stubDeviceIdentity);
afterEach(() => vi.unstubAllGlobals());

/**
 * `at` holds the overrides for the placement fixture and is removed before the conditions are
 * built. The last two members describe only the first obstacle, even if several apply.
 */
type Case = [
  situation: string,
  SendConditions & { at?: RuntimeAccessOverrides },
  says: RegExp,
  Obstacle['stops'],
];

/**
 * Has no status, because the status decides which row matches: "offline" is found near the top of
 * the list, before an unavailable model, but "disconnected" only by the later checks of the local
 * runtime.
 */
const isAway = { isAvailable: false, composerMessage: 'Can’t connect', tone: 'error' } as const;
/**
 * Doesn't set `isAvailable` to false, so the message appears while prompts can still be sent.
 */
const isBack = { status: 'reconnecting', composerMessage: 'Reconnecting' } as const;
const isElsewhere = { placement: 'device', can_submit: true } as const;

/**
 * Some cases combine two problems to fix their order. For example, `isSubmitting` and `isEmpty`
 * match the first and the last row of the obstacle list, and the submission must be reported.
 * Moving a row in that list can therefore break a case here.
 */
const CASES: Case[] = [
  [
    'a prompt is being submitted',
    { isSubmitting: true, isEmpty: true },
    /being submitted/,
    'sending',
  ],
  [
    'the window is offline',
    { at: { local: { ...isAway, status: 'offline' } }, isModelUnavailable: true },
    /^Can’t connect$/,
    'sending',
  ],
  [
    'the chat is moving to another place',
    { at: { conversation: { runtime_access: blocked('transitioning', null) } } },
    /^The runtime is switching/,
    'typing',
  ],
  [
    'the settings are being loaded',
    { areSettingsLoading: true },
    /^Loading your chat settings/,
    'leaving',
  ],
  [
    'the cloud chat is paused',
    { at: { conversation: sleeping } },
    /paused to save resources/,
    'typing',
  ],
  [
    'the cloud chat is waking up',
    { at: { conversation: sleeping, handoff: { isWaking: true } } },
    /^Getting this chat ready/,
    'typing',
  ],
  [
    'the cloud chat could not be woken',
    { at: { conversation: sleeping, handoff: { wakeError: 'No room in the cloud' } } },
    /^No room in the cloud$/,
    'typing',
  ],
  [
    'the cloud runtime is degraded',
    { at: { conversation: sleeping, handoff: { cloudRuntimeState: 'degraded' } } },
    /couldn’t reconnect to this chat/,
    'typing',
  ],
  [
    'the state of the cloud runtime is unknown',
    { at: { conversation: { ...sleeping, runtime_access: blocked('cloud', 'runtime_unknown') } } },
    /checking whether this chat is ready/,
    'typing',
  ],
  [
    'the workspace is being prepared',
    { at: { conversation: noWorkspace, busy: { isProvisioningWorkspace: true } } },
    /^Setting up this chat’s files/,
    'leaving',
  ],
  [
    'the workspace could not be prepared',
    { at: { conversation: noWorkspace } },
    /couldn’t prepare this chat’s files/,
    'sending',
  ],
  [
    'the host is offline and there is no way to pay for the model',
    { at: { conversation: shared('offline') }, isModelUnavailable: true },
    /host running this chat is offline/,
    'typing',
  ],
  [
    'the status of the host is unknown',
    { at: { conversation: { ...shared(''), host_runtime: null } } },
    /can’t tell whether the computer that runs this chat is online/,
    'typing',
  ],
  [
    'the host is reconnecting',
    { at: { conversation: shared('reconnecting', 'runtime_reconnecting') } },
    /host running this chat is reconnecting/,
    'typing',
  ],
  [
    'the host was lost during an answer',
    {
      at: { conversation: shared('reconnecting', 'runtime_reconnecting') },
      isTurnInterrupted: true,
    },
    /host running this response lost its connection/,
    'typing',
  ],
  [
    'the host of a new chat is offline',
    { isNewChatHostAway: true, isModelUnavailable: true },
    /^The computer that runs this project’s chats is offline/,
    'sending',
  ],
  [
    'the usage limit of the plan is reached',
    { isModelUnavailable: true, usageNotice: 'Used up' },
    /^Used up$/,
    'sending',
  ],
  [
    'the credit balance is being loaded',
    { isBalanceUnknown: true, isBalanceLoading: true },
    /^Checking your credit balance/,
    'leaving',
  ],
  [
    'the credit balance is unknown',
    { isBalanceUnknown: true },
    /temporarily unavailable/,
    'sending',
  ],
  [
    'the model is unavailable, although there are credits',
    { isModelUnavailable: true, isWalletOn: true, canEnableCredits: true },
    /^This model is unavailable/,
    'sending',
  ],
  [
    'the model could be paid for with credits',
    { isModelUnavailable: true, canEnableCredits: true },
    /or enable credits/,
    'sending',
  ],
  ['the model has no key', { isModelUnavailable: true }, /for this model\.$/, 'sending'],
  [
    'the agent runtime is disconnected',
    { at: { local: { ...isAway, status: 'disconnected' } }, isLoadingChat: true },
    /^Can’t connect$/,
    'sending',
  ],
  [
    'the agent runtime is reconnecting',
    { at: { local: { status: 'reconnecting', isAvailable: false } } },
    /^Sending is unavailable/,
    'leaving',
  ],
  [
    'the agent runtime accepts prompts while it is reconnecting',
    { at: { local: isBack } },
    /^Reconnecting$/,
    'nothing',
  ],
  [
    'the messages are being loaded',
    { isLoadingChat: true },
    /^Loading this conversation/,
    'leaving',
  ],
  ['the agent has asked a question', { isQuestionOpen: true }, /question/, 'typing'],
  [
    'a file is being uploaded',
    { areAttachmentsBusy: true, isEmpty: true },
    /^Wait for att/,
    'sending',
  ],
  ['there is nothing to send', { isEmpty: true }, /^Enter a message/, 'sending'],
];

it.each(CASES)(
  'reports the most important obstacle to sending a prompt when %s',
  (_, { at, ...facts }, says, stops) => {
    // Without overrides, the fixture describes a chat on this computer that has no obstacles, so
    // only the given facts count.
    const given = { place: createRuntimeAccessFixture(at), ...facts };
    expect(listSendObstacles(given)[0]).toMatchObject({ says: expect.stringMatching(says), stops });
    // This looks at the whole list, not just its first entry. A case that starts with a "leaving"
    // obstacle must therefore not contain a "typing" or "sending" one further down.
    expect(getSendBlockReason(given) === undefined).toBe(
      stops === 'nothing' || stops === 'leaving',
    );
    // A delay can also come from a later row. When the runtime is disconnected while messages are
    // loading, the first obstacle stops "sending", but the loading row still adds a "leaving" one,
    // so there are both a block reason and a delay reason.
    expect(getSendDelayReason(given) !== undefined).toBe(
      stops === 'leaving' || Boolean(facts.isLoadingChat),
    );
    if (stops === 'typing') expect(getTypingBlockReason(given)).toMatch(says);
  },
);

// After the plain local chat, the entries contain facts that would be obstacles elsewhere. The
// state of the local runtime doesn't count for a chat in the cloud or on another host, and loading
// messages doesn't hold back prompts to a connected host. In the last entry, `isTurnInterrupted`
// suppresses the "Reconnecting" message that the same runtime state produces in CASES.
it.each<[string, SendConditions & { at?: RuntimeAccessOverrides }]>([
  ['on this computer', {}],
  [
    'in the cloud, even if the local agent runtime is unavailable',
    {
      at: {
        conversation: {
          host_runtime: { location: 'cloud', status: 'connected' },
          runtime_access: { placement: 'cloud', can_submit: true },
        },
        local: { ...isAway, status: 'disconnected' },
      },
    },
  ],
  [
    'with a connected host, even before its messages are loaded',
    {
      at: {
        conversation: { ...shared('connected'), runtime_access: isElsewhere },
        local: { ...isAway, status: 'starting' },
      },
      isLoadingChat: true,
    },
  ],
  [
    'that is reconnecting, because the transcript already says so',
    { at: { local: isBack }, isTurnInterrupted: true },
  ],
])('reports no obstacle for a chat %s', (_, { at, ...facts }) => {
  // The list must be completely empty: even an obstacle that stops "nothing" would fail, because
  // it still carries a message.
  expect(listSendObstacles({ place: createRuntimeAccessFixture(at), ...facts })).toEqual([]);
});
