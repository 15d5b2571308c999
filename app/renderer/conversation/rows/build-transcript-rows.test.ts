/*
 * Checks the transcript that `buildTranscriptRows` makes from a conversation's state: which rows
 * appear, in which order, and what the row of an answer contains. The helpers build events, such
 * as a projection of stored turns, a prompt that was just sent, or its confirmation or failure,
 * and `stateAfter` turns a list of them into a state. Most tests of the first group reduce rows to
 * short ids, so that an expected transcript reads as a plain list. The second group looks at the
 * fields of a single answer instead.
 */
import { describe, expect, it } from 'vitest';
import type {
  ActorCommandMetadata,
  ActorCommandRecord,
  SnapshotUnit,
} from '../../services/cloud/actors/actor-records';
import type { ActorProjectionEvent } from '../actor/actor-projection-reducer';
import {
  command,
  frame,
  projection,
  record,
  snapshot,
  stateAfter,
  text,
} from '../actor/actor-records-fixture';
import { buildTranscriptRows } from './build-transcript-rows';
import type { AssistantTranscriptRow, TranscriptRow } from './transcript-row';

/**
 * Turns `command:a:assistant` into `a:answer`, and leaves `a:user` for the prompt of the same
 * command.
 */
const short = (row: TranscriptRow) =>
  row.rowId.replace('command:', '').replace('assistant', 'answer');
const shown = (...events: Parameters<typeof stateAfter>[0]) =>
  buildTranscriptRows(stateAfter(events)).map(short);

/** Creates a completed turn at the given position in the conversation. */
const turn = (id: string, place: number, facts: Parameters<typeof record>[1] = {}) =>
  record(id, {
    actor_sequence: place,
    execution_sequence: place,
    state: 'processed',
    snapshot: snapshot(id, place, { execution_sequence: place, status: 'completed' }),
    ...facts,
  });
/**
 * A prompt as the client adds it before any confirmation. `retried` names the command that it
 * repeats; without it, the metadata stays empty.
 */
const sent = (id: string, retried?: string): ActorProjectionEvent => ({
  type: 'local_submitted',
  command: command(id, { metadata: retried ? { retry_of_command_id: retried } : {} }),
});
/**
 * A receipt carries the snapshot as `latest_snapshot`, so the field is renamed here. The sequence
 * number is what gives the confirmed prompt its place among the stored turns.
 */
const confirmed = (id: string, actor_sequence: number): ActorProjectionEvent => {
  const { snapshot: latest_snapshot, ...stored } = record(id, { actor_sequence });
  return {
    type: 'receipt_applied',
    acceptance: { duplicate: false, stored: { ...stored, latest_snapshot } },
  };
};
const failure = {
  code: 'runtime_unavailable',
  classification: 'transient_retryable',
  retryable: true,
  message: 'Not sent',
} as const;
/**
 * The time 9 comes back as the answer's `completedAt` in a test below, because a prompt that was
 * never sent has no turn whose duration could be used.
 */
const failed = (commandId: string, facts = {}): ActorProjectionEvent => ({
  type: 'submission_failed',
  commandId,
  error: 'Not sent',
  failure: { ...failure, ...facts },
  failedAt: 9,
});
/**
 * Commands with the origins used below have an answer but no prompt row. The result replaces the
 * whole `command` override of a turn, so a case that also needs a retry has to merge the metadata
 * itself.
 */
const by = (actor_origin: string) => ({ command: { metadata: { actor_origin } } });
const again = (retry_of_command_id: string) => ({ retry_of_command_id });
/**
 * A prompt that was delivered into the turn of another command. It has no snapshot of its own, so
 * it adds a prompt row but no answer row.
 */
const into = (target: string): Partial<ActorCommandRecord> => ({
  delivered_to_command_id: target,
  snapshot: null,
});

describe('the rows of a transcript', () => {
  // A chain of retries shrinks to the first prompt and the latest answer: `b` repeats `a` and `c`
  // repeats `b`, which leaves `a:user` and `c:answer`. Two prompts that retry each other have no
  // first attempt, so both stay. If an answer without a prompt is repeated by another one without
  // a prompt, the new answer takes its place. In that case `d` also repeats the steering prompt
  // `b`, which is why only `b:user` appears. A retry that has its own prompt does not replace such
  // an answer.
  it.each<[string, Parameters<typeof shown>, string[]]>([
    [
      'are in the order of the turns, followed by prompts that were just sent',
      [projection(1, [turn('b', 2), turn('a', 1)]), sent('c'), sent('d')],
      ['a:user', 'a:answer', 'b:user', 'b:answer', 'c:user', 'c:answer', 'd:user', 'd:answer'],
    ],
    [
      'keep quick prompts in order if only the first one has been confirmed',
      [projection(1, [turn('a', 1)]), sent('b'), confirmed('b', 2), sent('c')],
      ['a:user', 'a:answer', 'b:user', 'b:answer', 'c:user', 'c:answer'],
    ],
    [
      'show a prompt only once if it was sent three times',
      [sent('a'), failed('a'), sent('b', 'a'), failed('b'), sent('c', 'b')],
      ['a:user', 'c:answer'],
    ],
    [
      'show a retry in its own rows if the first attempt is missing',
      [sent('b', 'a')],
      ['b:user', 'b:answer'],
    ],
    [
      'show both prompts if they retry each other',
      [sent('a', 'b'), sent('b', 'a')],
      ['a:user', 'a:answer', 'b:user', 'b:answer'],
    ],
    [
      'show both an answer without a prompt and its retry',
      [projection(1, [turn('a', 1, by('background_progress'))]), sent('b', 'a')],
      ['a:answer', 'b:user', 'b:answer'],
    ],
    [
      'replace an answer without a prompt by its retry, and show its steering prompt once',
      [
        projection(1, [
          turn('a', 1, by('delegation_completion')),
          turn('b', 2, into('a')),
          turn('c', 3, {
            command: {
              metadata: { ...by('delegation_completion').command.metadata, ...again('a') },
            },
          }),
          turn('d', 4, { ...into('c'), command: { metadata: again('b') } }),
        ]),
      ],
      ['b:user', 'c:answer'],
    ],
    [
      'show a prompt next to the turn that it steered',
      [
        projection(1, [
          turn('a', 1),
          turn('b', 2),
          turn('c', 3, into('a')),
          turn('d', 4, into('z')),
        ]),
      ],
      ['a:user', 'c:user', 'a:answer', 'b:user', 'b:answer', 'd:user'],
    ],
    [
      'show a retry in the turn that it steered, and keep the answer of the first attempt',
      [
        projection(1, [
          turn('a', 1),
          turn('b', 2),
          turn('c', 3, { ...into('b'), command: { metadata: again('a') } }),
        ]),
      ],
      ['a:user', 'a:answer', 'b:user', 'c:user', 'b:answer'],
    ],
    [
      'show a steering prompt even if its turn has no other prompt',
      [projection(1, [turn('a', 1, by('delegation_completion')), turn('b', 2, into('a'))])],
      ['b:user', 'a:answer'],
    ],
    [
      'leave out queued prompts and those that were canceled before they ran',
      [
        projection(1, [record('a'), record('b', { state: 'canceled' }), turn('c', 3)], {
          control: { phase: 'running', active_command_id: 'x', pending_command_ids: ['a'] },
        }),
      ],
      ['c:user', 'c:answer'],
    ],
  ])('%s', (_name, events, expected) => {
    // The whole list is compared, so an extra row fails a case as well as a missing one. A
    // steering prompt normally stands directly before the answer of its target, as `c:user` does
    // before `a:answer`. If the target `z` is not in the conversation, the prompt `d` keeps its
    // own place at the end.
    expect(shown(...events)).toEqual(expected);
  });

  it('show a prompt sent during a turn at its place in the answer, or at the end while that place is unknown', () => {
    // Gives the answer of `a` one `user_steer` block for each text, then delivers the prompts B
    // and C into that turn. Returns the ids of the rows, and each steering prompt with the id of
    // the block where it belongs.
    const steered = (status: 'streaming' | 'completed', ...blocks: string[]) => {
      const units = blocks.map((content, order) => ({
        type: 'timeline_block' as const,
        data: { block_id: content, order, kind: 'user_steer', data: { content } },
      }));
      const state = status === 'completed' ? 'processed' : 'processing';
      const answer = { state, snapshot: snapshot('a', 1, { status, units }) } as const;
      const says = (content: string) => ({ ...into('a'), command: { content } });
      const rows = buildTranscriptRows(
        stateAfter([
          projection(1, [turn('a', 1, answer), turn('b', 2, says('B')), turn('c', 3, says('C'))]),
        ]),
      );
      // With such blocks in the answer, the prompts move from rows of their own into its
      // `steering` list, so the transcript has just two rows.
      const within = rows.flatMap((row) => (row.type === 'ai' ? (row.steering ?? []) : []));
      const places = within.map(({ prompt, blockId }) => [short(prompt), blockId]);
      return [rows.map(short), places];
    };
    const once = ['a:user', 'a:answer'];
    // Only B has a block so far. C gets null as its place, which stands for the end of the answer.
    expect(steered('streaming', 'B')).toEqual([
      once,
      [
        ['b:user', 'B'],
        ['c:user', null],
      ],
    ]);
    expect(steered('completed', 'B', 'C')).toEqual([
      once,
      [
        ['b:user', 'B'],
        ['c:user', 'C'],
      ],
    ]);
    // The first block no longer contains the text of B, yet B still belongs to it, as C matches
    // the other block. Equal text therefore can't be the only way to find a place.
    expect(steered('completed', '[redacted]', 'C')).toEqual([
      once,
      [
        ['b:user', '[redacted]'],
        ['c:user', 'C'],
      ],
    ]);
  });

  it('show that a retry of an answer is queued', () => {
    const waits = record('d', { command: { metadata: again('b') } });
    const control = (...pending_command_ids: string[]) => ({
      control: { phase: 'running' as const, active_command_id: 'x', pending_command_ids },
    });
    // `b` has already repeated `a`, and `d` waits to repeat `b`.
    const turns = [turn('a', 1), turn('b', 2, { command: { metadata: again('a') } }), turn('c', 3)];
    const repeated = (...events: Parameters<typeof stateAfter>[0]) =>
      buildTranscriptRows(stateAfter(events)).flatMap((row) =>
        row.type === 'ai' && row.isRetryQueued ? row.turnId : [],
      );
    // Only the answer that will be repeated is marked. Without `d` in the queue nothing is marked,
    // although `b` is itself a retry.
    expect(repeated(projection(1, [...turns, waits], control('d')))).toEqual(['b']);
    expect(repeated(projection(1, turns, control()))).toEqual([]);
  });

  it('reuse the existing JavaScript objects for unchanged messages', () => {
    // The frame contains `b` alone, so `a` has to survive from the earlier state.
    const live = (revision: number) =>
      frame(revision, [turn('b', 2, { state: 'processing', snapshot: snapshot('b', revision) })]);
    const state = stateAfter([projection(1, [turn('a', 1)]), live(2)]);
    const before = buildTranscriptRows(state);
    const rows = buildTranscriptRows(stateAfter([live(3)], state));
    // Revision 3 renews only the answer of `b`. Its prompt and both rows of `a` must be the same
    // objects as before, not merely equal ones.
    expect(rows.map((row, index) => row === before[index])).toEqual([true, true, true, false]);
  });

  it('leave out empty file names that another client has sent', () => {
    // The cast puts a null where the type allows only strings, so the filter has to cope with more
    // than empty names.
    const metadata = { attachment_filenames: ['plan.pdf', '', null as unknown as string] };
    const [prompt] = buildTranscriptRows(
      stateAfter([projection(1, [turn('a', 1, { command: { metadata } })])]),
    );
    expect(prompt).toMatchObject({ attachmentFilenames: ['plan.pdf'] });
  });

  it('contain only the messages around a search result after the user has opened the search result', () => {
    // The empty `user_message_id` leaves `b` without a prompt row.
    const window = {
      projection: projection(1, [turn('a', 1), turn('b', 2, { user_message_id: '' })]),
      has_more_before: false,
      has_more_after: true,
    };
    // `z` belongs to the latest messages, not to the window, so it must not appear while the
    // search result is open.
    const state = stateAfter([projection(5, [turn('z', 9)]), { type: 'search_window', window }]);
    const rows = buildTranscriptRows(state);
    expect(rows.map(short)).toEqual(['a:user', 'a:answer', 'b:answer']);
    // The copied state is a new object, so the row can be the same one only if its reuse doesn't
    // depend on the identity of the whole state.
    expect(buildTranscriptRows({ ...state })[1]).toBe(rows[1]);
  });
});

describe('the row of an answer', () => {
  // Returns undefined if there is no answer row, which the last test relies on.
  const answerOf = (events: Parameters<typeof stateAfter>[0]) =>
    buildTranscriptRows(stateAfter(events)).find(
      (row): row is AssistantTranscriptRow => row.type === 'ai',
    );
  // The id follows from the order, so order 3 gives `b3`. `facts` come last and can override a
  // default such as the status.
  const block = (order: number, kind: string, data: object, facts = {}): SnapshotUnit => ({
    type: 'timeline_block',
    data: {
      block_id: `b${order}`,
      order,
      kind,
      scope: 'final',
      status: 'completed',
      data,
      ...facts,
    },
  });
  const error = (data: object): SnapshotUnit => ({ type: 'error', data: { ...data } });
  const limit = { code: 'chatgpt_usage_limit_reached', message: 'Limit reached' };

  // In the case with blocks, the units arrive in the order 3, 1, 2, 4 and are sorted first. Block
  // 2 failed and adds no text, the artifact becomes metadata, and the unit without a `block_id` is
  // dropped. `content` is empty there because the blocks already hold the text. An error without a
  // card is appended to the text after a blank line, whereas an error with a card leaves just
  // 'Half'.
  it.each<[string, SnapshotUnit[], object]>([
    [
      'the text of all its units',
      [text('One '), { type: 'markdown', data: { content: 'two' } }],
      { content: 'One two' },
    ],
    [
      'the final parts of its blocks, in order',
      [
        block(3, 'summary', { content: 'End' }),
        block(1, 'markdown', { content: 'Begin' }),
        block(2, 'markdown', { content: 'Void' }, { status: 'failed' }),
        block(4, 'artifact', { path: 'plan.md' }),
        { type: 'timeline_block', data: { order: 0 } },
      ],
      {
        content: '',
        answerText: {
          text: 'Begin\n\nEnd',
          blocks: [
            { blockId: 'b1', sourceKind: 'assistant_markdown', text: 'Begin' },
            { blockId: 'b3', sourceKind: 'assistant_summary', text: 'End' },
          ],
        },
        artifactMetadata: { path: 'plan.md', artifactType: 'document', title: 'Document' },
      },
    ],
    [
      'an error after the text',
      [text('Half'), error({ message: 'It broke' })],
      { content: 'Half\n\nIt broke', assistantError: null },
    ],
    [
      'a general message for an error without one',
      [error({})],
      { content: 'The response could not be completed. Try again.' },
    ],
    [
      'an error with a card, separately from the text',
      [text('Half'), error({ ...limit, reset_at: 7, retryable: false })],
      { content: 'Half', assistantError: { ...limit, resetAt: 7, retryable: false } },
    ],
    [
      'a card for a key that the provider rejects',
      [error({ code: 'provider_credentials_invalid', message: 'No.' })],
      { content: '', assistantError: { code: 'provider_credentials_invalid', message: 'No.' } },
    ],
    ['no invalid reset time', [error({ ...limit, reset_at: 0.5 })], { assistantError: limit }],
    [
      'the suggested next steps',
      [
        text('Done'),
        {
          type: 'next_actions',
          data: {
            actions: [
              { id: ' a ', label: 'Test', prompt: 'Test it', hints: { actionKind: 'test' } },
              { id: 'b', label: ' ', prompt: 'x' },
            ],
          },
        },
      ],
      {
        hasPersistedNextActionsUnit: true,
        nextActions: [
          {
            id: 'a',
            label: 'Test',
            prompt: 'Test it',
            hints: { actionKind: 'test', sourceBlockIds: [] },
          },
        ],
      },
    ],
  ])('has %s', (_name, units, expected) => {
    const done = snapshot('a', 1, { status: 'completed', units });
    const row = answerOf([projection(1, [turn('a', 1, { snapshot: done })])]);
    // Each case names only the fields that it is about, and `toMatchObject` ignores the others.
    expect(row).toMatchObject({ status: 'completed', isStreaming: false, ...expected });
  });

  it('contains the error of a prompt that could not be sent', () => {
    // `content` stays empty because the error card already says 'Not sent'.
    expect(answerOf([sent('a'), failed('a')])).toMatchObject({
      status: 'failed',
      content: '',
      assistantError: failure,
      completedAt: 9,
      timelineBlocks: [{ block_id: 'a:submission-failed', status: 'failed' }],
    });
  });

  it('contains the duration of the turn', () => {
    const times = { turn_started_at: '2026-01-01T00:00:30.000Z', turn_elapsed_ms: 500 };
    const row = answerOf([projection(1, [turn('a', 1, times)])]);
    const startedAt = Date.parse(times.turn_started_at);
    expect(row).toMatchObject({ startedAt, completedAt: startedAt + 500 });
  });

  it('names the model that “Auto” selected, also for queued prompts that reuse this model', () => {
    const model_selection = { provider: 'anthropic', model_id: 'opus' } as const;
    const chosen = { model_selection, routing_expected_funding_kind: 'wallet' };
    // The prompt is created in the same minute in which its turn starts, and each turn lasts 90
    // seconds.
    const at = (minute: number, metadata: ActorCommandMetadata) => ({
      command: { created_at: `2026-01-01T00:0${minute}:00.000Z`, metadata },
      turn_started_at: `2026-01-01T00:0${minute}:00.000Z`,
      turn_elapsed_ms: 90_000,
    });
    // The first turn ends at 2:30, so the prompt from 2:00 waited for it and inherits its model.
    // That turn ends at 3:30, so the prompt from 3:00 inherits the model in the same way. The
    // third ends at 4:30, before the last prompt at 6:00, which therefore gets null although its
    // `model_selection` is the same.
    const turns = [
      turn('first', 1, at(1, chosen)),
      turn('waited', 2, at(2, { model_selection })),
      turn('waited longer', 3, at(3, { model_selection })),
      turn('chosen by hand', 4, at(6, { model_selection })),
    ];
    const rows = buildTranscriptRows(stateAfter([projection(1, turns)]));
    expect(rows.flatMap((row) => (row.type === 'ai' ? row.autoModelSelection : []))).toEqual([
      model_selection,
      model_selection,
      model_selection,
      null,
    ]);
  });

  it('is missing if the turn ended without any output', () => {
    // A processed command without a snapshot has no blocks, text or error, so `createRow` returns
    // null for it.
    expect(answerOf([projection(1, [turn('a', 1, { snapshot: null })])])).toBeUndefined();
  });
});
