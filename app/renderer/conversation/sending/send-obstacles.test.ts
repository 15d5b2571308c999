import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  blocked,
  noWorkspace,
  type PlaceFacts,
  placeOf,
  shared,
  sleeping,
  stubThisDevice,
} from '../runtime/place-fixture';
import {
  leavingDelay,
  lockOf,
  type Obstacle,
  obstaclesTo,
  type SendFacts,
  sendRefusal,
} from './send-obstacles';

beforeEach(stubThisDevice);
afterEach(() => vi.unstubAllGlobals());

type Case = [situation: string, SendFacts & { at?: PlaceFacts }, says: RegExp, Obstacle['stops']];

const isAway = { isAvailable: false, composerMessage: 'Can’t connect', tone: 'error' } as const;
const isBack = { status: 'reconnecting', composerMessage: 'Reconnecting' } as const;
const isElsewhere = { placement: 'device', can_submit: true } as const;

const CASES: Case[] = [
  ['a prompt is on its way', { isSubmitting: true, isEmpty: true }, /being submitted/, 'sending'],
  [
    'the window is offline',
    { at: { local: { ...isAway, status: 'offline' } }, isModelUnavailable: true },
    /^Can’t connect$/,
    'sending',
  ],
  [
    'the chat is on its way',
    { at: { conversation: { runtime_access: blocked('transitioning', null) } } },
    /^The runtime is switching/,
    'typing',
  ],
  ['settings are read', { areSettingsLoading: true }, /^Loading your chat settings/, 'leaving'],
  ['it is paused', { at: { conversation: sleeping } }, /paused to save resources/, 'typing'],
  [
    'it wakes up',
    { at: { conversation: sleeping, handoff: { isWaking: true } } },
    /^Getting this chat ready/,
    'typing',
  ],
  [
    'it could not be woken',
    { at: { conversation: sleeping, handoff: { wakeError: 'No room in the cloud' } } },
    /^No room in the cloud$/,
    'typing',
  ],
  [
    'it is broken in the cloud',
    { at: { conversation: sleeping, handoff: { cloudRuntimeState: 'degraded' } } },
    /couldn’t reconnect to this chat/,
    'typing',
  ],
  [
    'it is out of sight in the cloud',
    { at: { conversation: { ...sleeping, runtime_access: blocked('cloud', 'runtime_unknown') } } },
    /checking whether this chat is ready/,
    'typing',
  ],
  [
    'its files are prepared',
    { at: { conversation: noWorkspace, busy: { isProvisioningWorkspace: true } } },
    /^Setting up this chat’s files/,
    'leaving',
  ],
  [
    'its files could not be prepared',
    { at: { conversation: noWorkspace } },
    /couldn’t prepare this chat’s files/,
    'sending',
  ],
  [
    'its host is away, and nobody pays for the model',
    { at: { conversation: shared('offline') }, isModelUnavailable: true },
    /host running this chat is offline/,
    'typing',
  ],
  [
    'nothing is known of its host',
    { at: { conversation: { ...shared(''), host_runtime: null } } },
    /can’t confirm whether the host is online/,
    'typing',
  ],
  [
    'its host reconnects',
    { at: { conversation: shared('reconnecting', 'runtime_reconnecting') } },
    /host running this chat is reconnecting/,
    'typing',
  ],
  [
    'its host was lost during an answer',
    {
      at: { conversation: shared('reconnecting', 'runtime_reconnecting') },
      isTurnInterrupted: true,
    },
    /host running this response lost its connection/,
    'typing',
  ],
  [
    'the host of a new chat is away',
    { isNewChatHostAway: true, isModelUnavailable: true },
    /^The host of this project is offline/,
    'sending',
  ],
  [
    'the plan is used up',
    { isModelUnavailable: true, usageNotice: 'Used up' },
    /^Used up$/,
    'sending',
  ],
  [
    'the balance is read',
    { isBalanceUnknown: true, isBalanceLoading: true },
    /^Checking your credit balance/,
    'leaving',
  ],
  ['nobody knows the balance', { isBalanceUnknown: true }, /temporarily unavailable/, 'sending'],
  [
    'the model is not to be had',
    { isModelUnavailable: true, isWalletOn: true, canEnableCredits: true },
    /^This model is unavailable/,
    'sending',
  ],
  [
    'credits would pay for the model',
    { isModelUnavailable: true, canEnableCredits: true },
    /or enable credits/,
    'sending',
  ],
  ['the model has no key', { isModelUnavailable: true }, /for this model\.$/, 'sending'],
  [
    'the runtime here is away',
    { at: { local: { ...isAway, status: 'disconnected' } }, isLoadingChat: true },
    /^Can’t connect$/,
    'sending',
  ],
  [
    'the runtime here is away for a moment',
    { at: { local: { status: 'reconnecting', isAvailable: false } } },
    /^Sending is unavailable/,
    'leaving',
  ],
  ['the runtime here takes prompts again', { at: { local: isBack } }, /^Reconnecting$/, 'nothing'],
  ['its messages are read', { isLoadingChat: true }, /^Loading this conversation/, 'leaving'],
  ['the agent has asked something', { isQuestionOpen: true }, /question/, 'typing'],
  ['a file is uploaded', { areAttachmentsBusy: true, isEmpty: true }, /^Wait for att/, 'sending'],
  ['there is nothing to send', { isEmpty: true }, /^Enter a message/, 'sending'],
];

it.each(CASES)('when %s', (_, { at, ...facts }, says, stops) => {
  const given = { place: placeOf(at), ...facts };
  expect(obstaclesTo(given)[0]).toMatchObject({ says: expect.stringMatching(says), stops });
  expect(sendRefusal(given) === undefined).toBe(stops === 'nothing' || stops === 'leaving');
  expect(leavingDelay(given) !== undefined).toBe(
    stops === 'leaving' || Boolean(facts.isLoadingChat),
  );
  if (stops === 'typing') expect(lockOf(given)).toMatch(says);
});

it.each<[string, SendFacts & { at?: PlaceFacts }]>([
  ['here', {}],
  [
    'in the cloud, whatever the runtime here does',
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
    'with a host who is there, also before its messages are',
    {
      at: {
        conversation: { ...shared('connected'), runtime_access: isElsewhere },
        local: { ...isAway, status: 'starting' },
      },
      isLoadingChat: true,
    },
  ],
  [
    'whose connection comes back by itself, of which the transcript tells',
    { at: { local: isBack }, isTurnInterrupted: true },
  ],
])('nothing speaks against a prompt in a chat %s', (_, { at, ...facts }) => {
  expect(obstaclesTo({ place: placeOf(at), ...facts })).toEqual([]);
});
