/*
 * Tests how prompts are sent, held back or returned to the draft when several are on their way at
 * once. createComposer joins the submitter to a mutable state object and the real status function,
 * and replaces delivery with promises that stay open until settle answers the oldest one. A test
 * therefore sets the state, submits, and then settles in the order of delivery. The timeouts are
 * faked, so they fire only when a test runs the timers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type ComposerConditions, getComposerStatus } from './composer-facts';
import { createPromptSubmitter } from './prompt-submission';

beforeEach(() => {
  // Faking performance along with the timeouts makes its clock move when a test advances the
  // timers. Promises aren't in the list and run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Only the status is filled in; the cast hides the missing fields from the compiler.
 */
const ATTACHMENT = { status: 'ready' } as ComposerConditions['attachments'][number];

function createComposer() {
  // The callbacks read this object at each call, so a change that a test makes between two
  // submissions counts at once.
  const state = {
    draft: '',
    isSendBlocked: false,
    isSteerReady: false,
    attachments: [] as ComposerConditions['attachments'],
  };
  const delivered: string[] = [];
  // Holds one function for each open delivery, oldest first. Called without an argument it accepts
  // the prompt, with an error it refuses it.
  const answers: ((refusal?: Error) => void)[] = [];
  const submission = createPromptSubmitter({
    hasDraft: () => state.draft !== '',
    readDraft: () => state.draft,
    writeDraft: (text) => {
      state.draft = text;
    },
    leaveInDraft: (rest) => {
      state.draft = rest;
    },
    // A turn is running in each test, so what varies is the text, the attachments and the two
    // flags of the state.
    getStatus: (text) =>
      getComposerStatus({
        hasText: text.trim() !== '',
        attachments: state.attachments,
        contextPills: [],
        chat: { isModelUnavailable: state.isSendBlocked },
        takesFiles: true,
        isSubmitting: false,
        isTurnRunning: true,
        takesSteers: true,
        isSteerReady: state.isSteerReady,
      }),
    deliver(mode, text) {
      // Noted before any answer, so a prompt that is refused later is in the list as well.
      delivered.push(`${mode} ${text}`);
      return new Promise((resolve, reject) => {
        answers.push((refusal) => (refusal ? reject(refusal) : resolve()));
      });
    },
    onStart: () => {},
    onBusyChange: () => {},
  });
  const submit = (text: string, mode?: 'steer') => {
    // Stands for typing: the submitter gets the text through readDraft, not as an argument.
    state.draft = text;
    submission.submit(mode);
  };
  const settle = async (isAccepted: boolean) => {
    answers.shift()?.(isAccepted ? undefined : new Error('refused'));
    // The async variant lets promise callbacks run between timers, so a prompt sent in response to
    // the answer is already noted when settle returns.
    await vi.runAllTimersAsync();
  };
  return { state, delivered, submission, submit, settle };
}

describe('a prompt submission', () => {
  it('sends further prompts while earlier ones are still being submitted', async () => {
    const { state, delivered, submit, settle } = createComposer();
    state.isSteerReady = true;
    submit('one');
    submit('two');
    submit('three', 'steer');
    // Typed after the third submission, so accepting the earlier prompts must not clear it.
    state.draft = 'fo';
    expect(delivered).toEqual(['send one', 'send two', 'steer three']);
    for (const _ of delivered) await settle(true);
    expect(delivered).toHaveLength(3);
    expect(state.draft).toBe('fo');
  });

  it.each(['steer', undefined] as const)(
    'puts a refused prompt back into the draft (%s)',
    async (mode) => {
      const { state, submit, settle } = createComposer();
      state.isSteerReady = true;
      submit('one', mode);
      expect(state.draft).toBe('');
      await settle(false);
      expect(state.draft).toBe('one');
    },
  );

  // Omitted fields take the defaults of the destructuring below: accepted, not edited and not
  // blocked.
  interface Settlement {
    isAccepted?: boolean;
    edited?: string;
    isSendBlocked?: boolean;
  }
  it.each<[string, Settlement, string[]]>([
    ['sends it once they are accepted', {}, ['send one', 'send two', 'send three']],
    ['keeps it if one of them is refused', { isAccepted: false }, ['send one', 'send two']],
    ['keeps it if the user has edited it', { edited: 'thr' }, ['send one', 'send two']],
    ['keeps it if nothing can be sent by then', { isSendBlocked: true }, ['send one', 'send two']],
  ])(
    'leaves a prompt with attachments in the draft while others are being submitted, and %s',
    async (_, { isAccepted = true, edited = 'three', isSendBlocked = false }, expected) => {
      const { state, delivered, submit, settle } = createComposer();
      submit('one');
      submit('two');
      state.attachments = [ATTACHMENT];
      submit('three');
      expect(state.draft).toBe('three');
      // The user types on while the prompt waits. From "three and more", "three" is sent and "and
      // more" stays. "thr and more" no longer starts with the waiting prompt, so all of it stays.
      Object.assign(state, { draft: `${edited} and more`, isSendBlocked });
      await settle(isAccepted);
      // One of the two deliveries is still open, so the third prompt has to wait.
      expect(delivered).toHaveLength(2);
      await settle(true);
      expect(delivered).toEqual(expected);
      expect(state.draft).toBe(expected.length === 3 ? 'and more' : `${edited} and more`);
    },
  );

  it('appends further text to the previous prompt if that prompt is still waiting to be sent', async () => {
    const { state, delivered, submit, settle } = createComposer();
    submit('one');
    state.attachments = [ATTACHMENT];
    submit('two');
    // The draft still holds "two" when "three" is typed behind it. The added part goes out as a
    // paragraph of the same prompt.
    submit('twothree');
    // Submitting the unchanged draft again must not add anything.
    submit(state.draft);
    await settle(true);
    expect(delivered).toEqual(['send one', 'send two\n\nthree']);
    expect(state.draft).toBe('');
  });

  it('sends each prompt that was typed before the page was ready separately, even if Enter is pressed again', () => {
    const { state, delivered, submission } = createComposer();
    state.draft = 'one\n\ntwo\n\nthree';
    // Hands over only the first two prompts; "three" is still ordinary draft text until the submit
    // below.
    submission.submitSoon(['one', 'two']);
    expect(delivered).toEqual([]);
    submission.submit();
    vi.runAllTimers();
    expect(delivered).toEqual(['send one', 'send two', 'send three']);
    expect(state.draft).toBe('');
  });

  it('ignores a click on the stop button that is the second click of a double click on “Send”', () => {
    const { submission, submit } = createComposer();
    submit('one');
    // The guard still holds 740 ms after the submission and has ended at 760 ms, so its limit lies
    // between the two.
    vi.advanceTimersByTime(740);
    expect(submission.isStopGuarded()).toBe(true);
    vi.advanceTimersByTime(20);
    expect(submission.isStopGuarded()).toBe(false);
  });
});
