/*
 * Prompts are sent through `PendingPrompts` to a simulated actor, which is given the outcomes of
 * the attempts in advance. `open` connects both to a real cache and thread, so that a test can
 * compare what the actor received with what the chat shows. All chats read the shared `presence`,
 * which a test may change while a prompt is on its way.
 */
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, describe, expect, it } from 'vitest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { command } from '../actor/actor-records-fixture';
import { getConversationBootstrapCache } from '../thread/bootstrap-cache';
import { createConversationThread } from '../thread/conversation-thread';
import { type SendOutcome, SimulatedActor } from './actor-fixture';
import { PendingPrompts, type Presence, type PromptOrigin } from './pending-prompts';
import type { SubmissionError } from './submission-error';

const UNKNOWN =
  'Vostrel lost its connection while sending. Your message is saved. Try again to check whether it was sent.';
const INTERRUPTED =
  'Vostrel couldn’t send your message because the connection was interrupted. Your message is saved. Try again.';

let presence: Presence;
beforeEach(() => {
  presence = 'here';
});

function open(...fates: SendOutcome[]) {
  const actor = new SimulatedActor(fates);
  const cache = getConversationBootstrapCache(new QueryClient());
  const prompts = new PendingPrompts({
    cache,
    probe: actor.probe,
    settlePromptSubmission: actor.settlePromptSubmission,
  });
  const thread = createConversationThread('c1', null, [], () => {});
  const origin: PromptOrigin = { presence: () => presence, thread };
  // Replay is allowed by default, as for a first send. A retry passes false, so that one click
  // causes at most one further attempt.
  const deliver = (sent: ActorCommand, allowAutomaticReplay = true) =>
    prompts.send(sent, { origin, send: actor.send, allowAutomaticReplay });
  return {
    actor,
    cache,
    prompts,
    deliver,
    // Turns a rejection into a result, so that tests can await a failed send and inspect its
    // error.
    send: (id = 'a') => deliver(command(id)).catch((error: SubmissionError) => error),
    dismiss: () => prompts.dismiss(command('a'), origin),
    // A test can replace `sendAgain` to make a retry fail before anything reaches the actor.
    retry: (sendAgain = () => deliver(command('a'), false) as Promise<unknown>) =>
      prompts.retry(command('a'), origin, sendAgain),
    shown: (id = 'a') => thread.readState().commandsById.get(id),
  };
}

describe('sending a prompt', () => {
  it.each<[SendOutcome[], { held: number; attempts: number; state: string; says?: string }]>([
    [['accepted'], { held: 1, attempts: 1, state: 'pending' }],
    [['lost after it arrived'], { held: 1, attempts: 1, state: 'pending' }],
    [['lost before it arrived', 'accepted'], { held: 1, attempts: 2, state: 'pending' }],
    [
      ['lost before it arrived', 'lost after it arrived'],
      { held: 1, attempts: 2, state: 'pending' },
    ],
    [
      ['lost before it arrived'],
      { held: 0, attempts: 2, state: 'submission_failed', says: UNKNOWN },
    ],
    [
      ['refused'],
      {
        held: 0,
        attempts: 1,
        state: 'submission_failed',
        says: 'This message is too large for the selected model.',
      },
    ],
    [['refused for now'], { held: 0, attempts: 1, state: 'submission_failed', says: INTERRUPTED }],
    [
      ['moved'],
      { held: 0, attempts: 1, state: 'submission_failed', says: 'This chat now runs elsewhere.' },
    ],
    [
      ['signed out'],
      {
        held: 0,
        attempts: 1,
        state: 'submission_failed',
        says: 'Your account changed. Please send again.',
      },
    ],
  ])(
    'stores it at most once, and shows the right state after the attempts %j',
    async (fates, { held, attempts, state, says }) => {
      const chat = open(...fates);
      await chat.send();
      expect(chat.actor).toMatchObject({ attempts });
      // Counts the prompts that the actor has stored, as opposed to the attempts. After "lost
      // before it arrived" and "lost after it arrived", there are two attempts but only one stored
      // prompt.
      expect(chat.actor.held).toHaveLength(held);
      const { submissionError, submissionFailure, ...entry } = chat.shown() ?? {};
      expect(entry).toMatchObject({ state });
      // Rows without `says` expect undefined, so a null error is converted to undefined as well.
      expect(submissionFailure?.message ?? submissionError ?? undefined).toBe(says);
      // If the prompt still counted as recovering, no other prompt could be sent in this chat.
      expect(chat.prompts.isRecovering('c1')).toBe(false);
    },
  );
});

it('does not send a prompt again while it is unknown whether it has arrived', async () => {
  const chat = open('lost before it arrived');
  // The probe can't tell whether the prompt arrived, so `findOrReplay` throws the first error
  // before it claims the replay. That leaves one attempt.
  chat.actor.canBeAsked = false;
  const sent = chat.send();
  await Promise.resolve();
  await sent;
  expect(chat.actor.attempts).toBe(1);
  expect(chat.shown()?.submissionFailure).toMatchObject({
    code: 'prompt_submission_ambiguous',
    retryable: true,
  });
});

describe('retrying a prompt', () => {
  it('sends the prompt only once, even if the user clicks several times', async () => {
    // The first send uses up two outcomes, one for the attempt and one for its automatic replay.
    // The third is left for the retry.
    const chat = open('lost before it arrived', 'lost before it arrived', 'accepted');
    await chat.send();
    // Simultaneous retries of the same command share one run. The later retry finds nothing left
    // to claim, so the total stays at 3.
    await Promise.all([chat.retry(), chat.retry()]);
    await chat.retry();
    expect(chat.actor).toMatchObject({ attempts: 3, forgotten: ['a'] });
    expect(chat.actor.held).toHaveLength(1);
    expect(chat.shown()?.state).toBe('pending');
  });

  it('does not send a prompt that has already arrived', async () => {
    const chat = open('lost after it arrived');
    chat.actor.canBeAsked = false;
    await chat.send();
    // Now the probe finds the prompt, so the retry applies its receipt and never calls
    // `sendAgain`.
    chat.actor.canBeAsked = true;
    await chat.retry();
    expect(chat.actor.attempts).toBe(1);
    expect(chat.shown()?.state).toBe('pending');
  });

  it('keeps the previous error if the prompt still cannot be sent, so that the user can retry again', async () => {
    const chat = open('lost before it arrived', 'lost before it arrived', 'accepted');
    await chat.send();
    const before = chat.shown();
    const backup = new Error('A backup is under way.');
    // The probe reports the prompt as absent, and then `sendAgain` rejects. The caller gets this
    // very error, while the chat shows the earlier failure again instead of the backup message.
    await expect(chat.retry(() => Promise.reject(backup))).rejects.toBe(backup);
    expect(chat.shown()).toMatchObject({
      state: 'submission_failed',
      submissionError: before?.submissionError,
      submissionFailure: before?.submissionFailure,
    });
    expect(chat.prompts.isRecovering('c1')).toBe(false);
    await chat.retry();
    expect(chat.shown()?.state).toBe('pending');
  });

  it.each<[SendOutcome, number]>([
    ['moved', 1],
    ['refused', 1],
    ['refused until sign-in', 2],
  ])('after it was %s leads to %i attempts in total', async (fate, attempts) => {
    // The second outcome is used only if the retry really sends. After a final refusal it ends
    // without sending, so the total stays at 1.
    const chat = open(fate, 'accepted');
    await chat.send();
    await chat.retry();
    expect(chat.actor.attempts).toBe(attempts);
  });

  it('does nothing after the user has removed the prompt', async () => {
    const chat = open('refused');
    await chat.send();
    chat.dismiss();
    // An outcome is reported to both the cache and the thread, so the prompt must be gone from
    // both.
    expect(chat.shown()).toBeUndefined();
    expect(chat.cache.listPending('c1')).toEqual([]);
  });
});

it('lets the user retry a prompt after its only automatic retry has failed', async () => {
  const chat = open(
    'lost before it arrived',
    'lost before it arrived',
    'lost before it arrived',
    'accepted',
  );
  await chat.send();
  // The first send made two attempts and claimed the only replay, so this one adds a single
  // attempt, the third. No retry by the user is under way, so the error is final and the prompt is
  // shown as failed. With `resolutionInProgress` set, `send` would leave the failure unreported.
  expect(await chat.send()).toMatchObject({ resolutionInProgress: false });
  expect(chat.actor.attempts).toBe(3);
  await chat.retry();
  expect(chat.shown()?.state).toBe('pending');
});

it('stores the error of a prompt whose chat the user has left, without changing the page', async () => {
  const chat = open('lost before it arrived');
  const sending = chat.send();
  // `send` registers the prompt before its first `await`, so the thread already shows it here.
  const before = chat.shown();
  presence = 'elsewhere';
  await sending;
  // The same object proves that the thread's entry wasn't replaced. The cache is updated
  // regardless of `presence`, which is why the failure is found there.
  expect(chat.shown()).toBe(before);
  expect(chat.cache.listPending('c1')).toMatchObject([
    { status: 'failed', failure: { message: UNKNOWN } },
  ]);
});
