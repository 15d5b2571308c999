import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { composerFacts } from './composer-facts';
import { createPromptSubmission } from './prompt-submission';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

function composer({ isSendBlocked = false, isSteerReady = false } = {}) {
  const state = { draft: '', isSendBlocked, isSteerReady };
  const delivered: string[] = [];
  const answers: ((refusal?: Error) => void)[] = [];
  const submission = createPromptSubmission({
    hasDraft: () => state.draft !== '',
    readDraft: () => state.draft,
    writeDraft: (text) => {
      state.draft = text;
    },
    leaveInDraft: (rest) => {
      state.draft = rest;
    },
    facts: (text) =>
      composerFacts({
        hasText: text.trim() !== '',
        attachments: [],
        contextPills: [],
        chat: { isModelUnavailable: state.isSendBlocked },
        takesFiles: true,
        isSubmitting: false,
        isTurnRunning: true,
        takesSteers: true,
        isSteerReady: state.isSteerReady,
      }),
    deliver(mode, text) {
      delivered.push(`${mode} ${text}`);
      return new Promise((resolve, reject) => {
        answers.push((refusal) => (refusal ? reject(refusal) : resolve()));
      });
    },
    onStart: () => {},
    onBusyChange: () => {},
  });
  const submit = (text: string, mode?: 'steer') => {
    state.draft = text;
    submission.submit({ mode });
  };
  const settle = async (isTaken: boolean) => {
    answers.shift()?.(isTaken ? undefined : new Error('refused'));
    await vi.runAllTimersAsync();
  };
  return { state, delivered, submission, submit, settle };
}

it('sends what was written meanwhile once the prompt before it was taken', async () => {
  const { state, delivered, submit, settle } = composer();
  submit('one');
  expect(state.draft).toBe('');
  submit('two');
  submit('two and more');
  state.draft += ', and thr';
  expect(delivered).toEqual(['send one']);
  await settle(true);
  expect(delivered).toEqual(['send one', 'send two and more']);
  expect(state.draft).toBe(', and thr');
  submit('four');
  state.draft = 'fo';
  await settle(true);
  expect(delivered).toHaveLength(2);
  expect(state.draft).toBe('fo');
});

it('keeps what was written meanwhile when the prompt before it was refused', async () => {
  const { state, delivered, submit, settle } = composer();
  submit('one');
  submit('two');
  await settle(false);
  expect(delivered).toEqual(['send one']);
  expect(state.draft).toBe('two');
});

it.each(['steer', undefined] as const)('gives a refused prompt back (%s)', async (mode) => {
  const { state, submit, settle } = composer({ isSteerReady: true });
  submit('one', mode);
  await settle(false);
  expect(state.draft).toBe('one');
});

it('looks again before it sends what had to wait', async () => {
  const { state, delivered, submit, settle } = composer({ isSteerReady: true });
  submit('one');
  submit('two', 'steer');
  state.isSteerReady = false;
  await settle(true);
  expect(delivered.at(-1)).toBe('send two');
  submit('three');
  state.isSendBlocked = true;
  await settle(true);
  expect(delivered).toHaveLength(2);
  expect(state.draft).toBe('three');
});

it('guards the stop button for a moment', async () => {
  const { submission, submit } = composer();
  submit('one');
  vi.advanceTimersByTime(740);
  expect(submission.isStopGuarded()).toBe(true);
  vi.advanceTimersByTime(20);
  expect(submission.isStopGuarded()).toBe(false);
});
