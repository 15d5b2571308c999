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

const short = (row: TranscriptRow) =>
  row.rowId.replace('command:', '').replace('assistant', 'answer');
const shown = (...events: Parameters<typeof stateAfter>[0]) =>
  buildTranscriptRows(stateAfter(events)).map(short);

/** A turn that has run, in the order of its number. */
const turn = (id: string, place: number, facts: Parameters<typeof record>[1] = {}) =>
  record(id, {
    actor_sequence: place,
    execution_sequence: place,
    state: 'processed',
    snapshot: snapshot(id, place, { execution_sequence: place, status: 'completed' }),
    ...facts,
  });
const sent = (id: string, retried?: string): ActorProjectionEvent => ({
  type: 'local_submitted',
  command: command(id, { metadata: retried ? { retry_of_command_id: retried } : {} }),
});
const failure = {
  code: 'runtime_unavailable',
  classification: 'transient_retryable',
  retryable: true,
  message: 'Not sent',
} as const;
const failed = (commandId: string, facts = {}): ActorProjectionEvent => ({
  type: 'submission_failed',
  commandId,
  error: 'Not sent',
  failure: { ...failure, ...facts },
  failedAt: 9,
});
const by = (actor_origin: string) => ({ command: { metadata: { actor_origin } } });
const again = (retry_of_command_id: string) => ({ retry_of_command_id });
const into = (target: string): Partial<ActorCommandRecord> => ({
  delivered_to_command_id: target,
  snapshot: null,
});

describe('the rows of a transcript', () => {
  it.each<[string, Parameters<typeof shown>, string[]]>([
    [
      'stand in the order of the turns, what was just sent behind them',
      [projection(1, [turn('b', 2), turn('a', 1)]), sent('c'), sent('d')],
      ['a:user', 'a:answer', 'b:user', 'b:answer', 'c:user', 'c:answer', 'd:user', 'd:answer'],
    ],
    [
      'show a prompt that was sent three times once',
      [sent('a'), failed('a'), sent('b', 'a'), failed('b'), sent('c', 'b')],
      ['a:user', 'c:answer'],
    ],
    [
      'show a retry by itself when the first try is not there',
      [sent('b', 'a')],
      ['b:user', 'b:answer'],
    ],
    [
      'show both of two that retry each other',
      [sent('a', 'b'), sent('b', 'a')],
      ['a:user', 'a:answer', 'b:user', 'b:answer'],
    ],
    [
      'show a retried answer that nobody had asked for, and its retry',
      [projection(1, [turn('a', 1, by('background_progress'))]), sent('b', 'a')],
      ['a:answer', 'b:user', 'b:answer'],
    ],
    [
      'show the service’s own retry of what it had said in the same place, its steering once',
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
      'show prompts under the turn that they went into',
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
      'show a retry that went into the running turn there, and leave the first try its answer',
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
      'show them also under a turn that nobody had asked for',
      [projection(1, [turn('a', 1, by('delegation_completion')), turn('b', 2, into('a'))])],
      ['b:user', 'a:answer'],
    ],
    [
      'leave out what waits, and what was canceled before it ran',
      [
        projection(1, [record('a'), record('b', { state: 'canceled' }), turn('c', 3)], {
          control: { phase: 'running', active_command_id: 'x', pending_command_ids: ['a'] },
        }),
      ],
      ['c:user', 'c:answer'],
    ],
  ])('%s', (_name, events, expected) => {
    expect(shown(...events)).toEqual(expected);
  });

  it('show in an answer what has steered it, at its end until the turn tells of it', () => {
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
      const within = rows.flatMap((row) => (row.type === 'ai' ? (row.steering ?? []) : []));
      const places = within.map(({ prompt, blockId }) => [short(prompt), blockId]);
      return [rows.map(short), places];
    };
    const once = ['a:user', 'a:answer'];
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
    // The turn hides secrets that its prompt shows.
    expect(steered('completed', '[redacted]', 'C')).toEqual([
      once,
      [
        ['b:user', '[redacted]'],
        ['c:user', 'C'],
      ],
    ]);
  });

  it('say that a turn is asked for again already while that waits', () => {
    const waits = record('d', { command: { metadata: again('b') } });
    const control = (...pending_command_ids: string[]) => ({
      control: { phase: 'running' as const, active_command_id: 'x', pending_command_ids },
    });
    const turns = [turn('a', 1), turn('b', 2, { command: { metadata: again('a') } }), turn('c', 3)];
    const repeated = (...events: Parameters<typeof stateAfter>[0]) =>
      buildTranscriptRows(stateAfter(events)).flatMap((row) =>
        row.type === 'ai' && row.isRepeatQueued ? row.turnId : [],
      );
    expect(repeated(projection(1, [...turns, waits], control('d')))).toEqual(['b']);
    expect(repeated(projection(1, turns, control()))).toEqual([]);
  });

  it('keep their identity but for the one that changed', () => {
    const live = (revision: number) =>
      frame(revision, [turn('b', 2, { state: 'processing', snapshot: snapshot('b', revision) })]);
    const state = stateAfter([projection(1, [turn('a', 1)]), live(2)]);
    const before = buildTranscriptRows(state);
    const rows = buildTranscriptRows(stateAfter([live(3)], state));
    expect(rows.map((row, index) => row === before[index])).toEqual([true, true, true, false]);
  });

  it('name no file where another client left a gap', () => {
    const metadata = { attachment_filenames: ['plan.pdf', '', null as unknown as string] };
    const [prompt] = buildTranscriptRows(
      stateAfter([projection(1, [turn('a', 1, { command: { metadata } })])]),
    );
    expect(prompt).toMatchObject({ attachmentFilenames: ['plan.pdf'] });
  });

  it('are those of the old part that a search has opened, and of nothing else', () => {
    const window = {
      projection: projection(1, [turn('a', 1), turn('b', 2, { user_message_id: '' })]),
      has_more_before: false,
      has_more_after: true,
    };
    const state = stateAfter([projection(5, [turn('z', 9)]), { type: 'search_window', window }]);
    const rows = buildTranscriptRows(state);
    expect(rows.map(short)).toEqual(['a:user', 'a:answer', 'b:answer']);
    expect(buildTranscriptRows({ ...state })[1]).toBe(rows[1]);
  });
});

describe('the row of an answer', () => {
  const answerOf = (events: Parameters<typeof stateAfter>[0]) =>
    buildTranscriptRows(stateAfter(events)).find(
      (row): row is AssistantTranscriptRow => row.type === 'ai',
    );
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

  it.each<[string, SnapshotUnit[], object]>([
    [
      'its text',
      [text('One '), { type: 'markdown', data: { content: 'two' } }],
      { content: 'One two' },
    ],
    [
      'the final pieces of its blocks, in order',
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
      'an error behind the text',
      [text('Half'), error({ message: 'It broke' })],
      { content: 'Half\n\nIt broke', assistantError: null },
    ],
    [
      'an error without words',
      [error({})],
      { content: 'The response could not be completed. Try again.' },
    ],
    [
      'an error with a card apart from the text',
      [text('Half'), error({ ...limit, reset_at: 7, retryable: false })],
      { content: 'Half', assistantError: { ...limit, resetAt: 7, retryable: false } },
    ],
    [
      'that the provider refuses the key, as a card',
      [error({ code: 'provider_credentials_invalid', message: 'No.' })],
      { content: '', assistantError: { code: 'provider_credentials_invalid', message: 'No.' } },
    ],
    [
      'no time that makes no sense',
      [error({ ...limit, reset_at: 0.5 })],
      { assistantError: limit },
    ],
    [
      'what to do next',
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
    expect(row).toMatchObject({ status: 'completed', isStreaming: false, ...expected });
  });

  it('tells of a prompt that was not sent, and whether to try again', () => {
    expect(answerOf([sent('a'), failed('a')])).toMatchObject({
      status: 'failed',
      content: '',
      assistantError: failure,
      completedAt: 9,
      timelineBlocks: [{ block_id: 'a:submission-failed', status: 'failed' }],
    });
  });

  it('says how long the turn took', () => {
    const times = { turn_started_at: '2026-01-01T00:00:30.000Z', turn_elapsed_ms: 500 };
    const row = answerOf([projection(1, [turn('a', 1, times)])]);
    const startedAt = Date.parse(times.turn_started_at);
    expect(row).toMatchObject({ startedAt, completedAt: startedAt + 500 });
  });

  it('names the model that Auto chose, also where a prompt has waited and kept it', () => {
    const model_selection = { provider: 'anthropic', model_id: 'opus' } as const;
    const chosen = { model_selection, routing_expected_funding_kind: 'wallet' };
    const at = (minute: number, metadata: ActorCommandMetadata) => ({
      command: { created_at: `2026-01-01T00:0${minute}:00.000Z`, metadata },
      turn_started_at: `2026-01-01T00:0${minute}:00.000Z`,
      turn_elapsed_ms: 90_000,
    });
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

  it('is not there when a turn ended without a word', () => {
    expect(answerOf([projection(1, [turn('a', 1, { snapshot: null })])])).toBeUndefined();
  });
});
