/*
 * Checks the conversation state by replaying lists of events through `stateAfter`, which starts
 * from an empty state or from the state passed as its second argument. Frames, projections and
 * receipts stand for what the cloud service sends, and the other events for what this window does.
 * Most cases build a state, apply one more event and compare the result. Where an event must have
 * no effect, the case expects the identical state object. The last group also passes the state to
 * the queue functions, which decide what is listed as waiting and what the transcript hides.
 */
import { describe, expect, it } from 'vitest';
import type { ActorCommandRecord, CommandReceipt } from '../../services/cloud/actors/actor-records';
import type { ActorProjectionEvent } from './actor-projection-reducer';
import {
  command,
  frame,
  projection,
  record,
  snapshot,
  stateAfter,
  text,
} from './actor-records-fixture';
import type { ActorCommandEntry, ConversationActorState } from './actor-state';
import { listQueuedCommands, queuedCommandIds } from './command-queue';

const suggestions = { type: 'next_actions', data: { actions: [] } };
const entry = (state: ConversationActorState, id = 'a') => state.commandsById.get(id);
/**
 * A receipt holds the same facts as a record, but names the snapshot `latest_snapshot` and nests
 * everything under `stored`. The conversion lets a case send one record either way.
 */
const receipt = (facts: ActorCommandRecord): CommandReceipt => {
  const { snapshot: latest_snapshot, ...stored } = facts;
  return { duplicate: false, stored: { ...stored, latest_snapshot } };
};
const submitted = (id: string, metadata = {}): ActorProjectionEvent => ({
  type: 'local_submitted',
  command: command(id, { metadata }),
});
/**
 * The time 5 reappears as `submissionFailedAt` in the case that marks a prompt as failed.
 */
const failed = (commandId: string): ActorProjectionEvent => ({
  type: 'submission_failed',
  commandId,
  error: 'No way there',
  failure: null,
  failedAt: 5,
});
/**
 * Leaving out `commandIds` asks for the whole projection, which the state records as `commandIds:
 * null`. `rest` is spread last, so it can override `forceFresh` and `debounce`.
 */
const sync = (targetRevision?: number, commandIds?: string[], rest = {}): ActorProjectionEvent => ({
  type: 'projection_sync_requested',
  targetRevision,
  commandIds,
  forceFresh: false,
  debounce: false,
  ...rest,
});

describe('merging a prompt record from the cloud service', () => {
  // `streaming` and `done` share the execution sequence 1, so going from one to the other changes
  // nothing but the state.
  const streaming = { state: 'processing', execution_sequence: 1 } as const;
  const done = { state: 'processed', execution_sequence: 1 } as const;
  // Answers with the same revision have the same cursor. `answer(5)` and `answer(5, [text('Yes'),
  // suggestions])` therefore differ in their units alone, and their age can't decide which one is
  // kept.
  const answer = (revision: number, units = [text('Yes')]) =>
    snapshot('a', revision, { status: 'completed', units });

  // Each row holds a name, the record received first, the record received second, and the part of
  // the entry that must result. The first row shows that a record is refused as a whole: its state
  // `processed` has a higher rank than `processing`, but its snapshot revision 4 is older than 5,
  // so the state isn't taken over either.
  it.each<[string, Partial<ActorCommandRecord>, Partial<ActorCommandRecord>, object]>([
    [
      'ignores a record with an older answer, including its state',
      { ...streaming, snapshot: snapshot('a', 5) },
      { ...done, snapshot: snapshot('a', 4) },
      { state: 'processing', snapshot: snapshot('a', 5) },
    ],
    [
      'adds suggestions to a complete answer',
      { ...done, snapshot: answer(5) },
      { ...done, snapshot: answer(5, [text('Yes'), suggestions]) },
      { snapshot: answer(5, [text('Yes'), suggestions]) },
    ],
    [
      'keeps suggestions when the same answer arrives without them',
      { ...done, snapshot: answer(5, [text('Yes'), suggestions]) },
      { ...done, snapshot: answer(5) },
      { snapshot: answer(5, [text('Yes'), suggestions]) },
    ],
    [
      'never returns to an earlier state',
      { ...done },
      { state: 'pending' },
      { state: 'processed' },
    ],
    [
      'ignores a record that lacks the completed answer',
      { ...streaming, snapshot: answer(5) },
      { ...done, snapshot: null, execution_sequence: 9 },
      { snapshot: answer(5), executionSequence: 1 },
    ],
    [
      'keeps turn times that a record omits, but clears those that are null',
      { ...streaming, turn_started_at: 'then', turn_elapsed_ms: 4 },
      { ...streaming, turn_elapsed_ms: null },
      { turnStartedAt: 'then', turnElapsedMs: null },
    ],
  ])('%s', (_name, held, next, expected) => {
    const state = stateAfter([frame(1, [record('a', held)]), frame(2, [record('a', next)])]);
    // An outdated or incomplete record is skipped silently. It must not count as a conflict, which
    // would mark the whole conversation as degraded.
    expect(state.degraded).toBeNull();
    expect(entry(state)).toMatchObject(expected);
  });

  // These contradictions can't be settled by age or rank. Two different answers both have the
  // cursor 1:5 (incarnation 1, revision 5), and `processed` and `failed` both have rank 3. The
  // state keeps what it had and stores the message in `degraded`.
  it.each<[string, Partial<ActorCommandRecord>, Partial<ActorCommandRecord>, string]>([
    [
      'a different answer at the same cursor',
      { ...streaming, snapshot: snapshot('a', 5) },
      { ...streaming, snapshot: snapshot('a', 5, { units: [text('Other')] }) },
      'Conflicting actor snapshot cursor 1:5 for a',
    ],
    [
      'a different final state',
      done,
      { state: 'failed' },
      'Conflicting terminal actor outcome for a',
    ],
  ])('reports a conflict for %s, until a new checkpoint resolves it', (_name, held, next, text) => {
    const state = stateAfter([frame(1, [record('a', held)]), frame(2, [record('a', next)])]);
    expect(state.degraded).toBe(text);
    expect(entry(state)).toMatchObject({ state: held.state });
    // The checkpoint has revision 1, although a frame with revision 2 came before it. It is
    // accepted as the response to a sync with `forceFresh`, and its `requestId` must match the ID
    // of the pending sync, because responses to replaced requests are ignored.
    const reading = projection(1, [record('a', next)]);
    const recovered = stateAfter(
      [
        reading,
        sync(undefined, undefined, { forceFresh: true }),
        { type: 'projection_sync_applied', requestId: 1, projection: reading },
      ],
      state,
    );
    expect(recovered).toMatchObject({ degraded: null, projectionSync: null });
    expect(recovered.acceptedRecoveryGeneration).toBe(1);
    // In the second row the state changes here from `processed` to `failed`. Merging a frame
    // refused exactly this step, so a recovery replaces the entry's outcome instead of comparing
    // ranks.
    expect(entry(recovered)).toMatchObject({ state: next.state });
  });

  // Each row holds the metadata that was sent, the metadata that came back, and whether both count
  // as the same command. If the service omits `retry_of_command_id`, `addMissingRetriedCommandId`
  // fills in the local 'z' before the comparison. If the service returns 'y', that value stays,
  // and 'z' and 'y' conflict.
  it.each<[string, object, object, boolean]>([
    [
      'accepts metadata with its keys in another order',
      { x: 1, y: [1, { z: 2 }] },
      { y: [1, { z: 2 }], x: 1 },
      true,
    ],
    ['accepts metadata with null for a missing key', { x: null }, {}, true],
    ['accepts metadata that lacks the retried command', { retry_of_command_id: 'z' }, {}, true],
    [
      'reports a conflict if the retried command differs',
      { retry_of_command_id: 'z' },
      { retry_of_command_id: 'y' },
      false,
    ],
    ['reports a conflict if a metadata value differs', { x: 1 }, { x: 2 }, false],
    ['reports a conflict if the metadata has an additional key', {}, { x: 1 }, false],
  ])('%s', (_name, sent, published, isSame) => {
    // These differences must not matter in any row: `sameActorCommand` doesn't compare the
    // creation time or the author, and it treats a `null` target like a missing one.
    const answered = record('a', {
      command: {
        metadata: { ...published },
        created_at: 'later',
        target_command_id: null,
        author_id: 'a guest',
      },
    });
    const state = stateAfter([submitted('a', sent), frame(1, [answered])]);
    expect(state.degraded).toBe(isSame ? null : 'Immutable actor command conflict for a');
    // `actorSequence` is `null` until the service has acknowledged the prompt. After a conflict
    // the local entry stays as it was, including its author, so nothing of the contradicting
    // record gets in.
    expect(entry(state)?.actorSequence).toBe(isSame ? 1 : null);
    expect(entry(state)?.command.author_id).toBe(isSame ? 'a guest' : 'ann');
  });

  it('accepts changes to a prompt only until the service has acknowledged the prompt', () => {
    const chosen = { model_selection: { provider: 'p', model_id: 'm' } };
    const answered = frame(1, [record('a', { command: { metadata: chosen } })]);
    // The second submission replaces the metadata of the first, since no sequence number has been
    // assigned yet. If it didn't, the service's record with `model_selection` would conflict with
    // the empty metadata.
    const state = stateAfter([submitted('a', {}), submitted('a', chosen), answered]);
    expect(state.degraded).toBeNull();
    expect(entry(state)).toMatchObject({ actorSequence: 1, command: { metadata: chosen } });
    expect(stateAfter([submitted('a', {})], state).degraded).toMatch('conflict');
  });

  it('keeps the information that the prompt is a retry if the received record lacks this information', () => {
    const state = stateAfter([
      submitted('a', { retry_of_command_id: 'z' }),
      sync(1, undefined, { forceFresh: true }),
      { type: 'projection_sync_applied', requestId: 1, projection: projection(1, [record('a')]) },
    ]);
    // The table above covers the comparison. This checks that the ID also survives in the stored
    // command when the record arrives through a sync.
    expect(entry(state)?.command.metadata).toEqual({ retry_of_command_id: 'z' });
  });

  it('keeps the existing state object if the received records contain no changes', () => {
    const all = [
      record('a', { ...done, snapshot: answer(5) }),
      record('b', { ...streaming, execution_sequence: 2, snapshot: snapshot('b', 6) }),
    ];
    const state = stateAfter([projection(3, all)]);
    // `structuredClone` creates equal but distinct objects, so this passes only if records are
    // compared by content. Keeping the object lets code that compares references see that nothing
    // has changed.
    expect(
      stateAfter([frame(3, structuredClone(all)), projection(3, structuredClone(all))], state),
    ).toBe(state);
    const next = stateAfter(
      [
        frame(4, [
          record('b', { ...streaming, execution_sequence: 2, snapshot: snapshot('b', 7) }),
        ]),
      ],
      state,
    );
    // The frame changes `b` alone, so the entry of `a` must remain the same object. The next two
    // lines check that the earlier state wasn't modified in place: it still has revision 6 while
    // the new one has 7.
    expect(entry(next)).toBe(entry(state));
    expect(entry(state, 'b')?.snapshot?.actor_cursor.revision).toBe(6);
    expect(entry(next, 'b')?.snapshot?.actor_cursor.revision).toBe(7);
  });
});

describe('applying a conversation update from the cloud service', () => {
  it('requests the missing data if an earlier update was lost', () => {
    const state = stateAfter([projection(5, [])]);
    // The window has revision 5, but the frame builds on 6, so something in between is missing.
    // The frame's record isn't applied, and the whole projection is requested up to revision 8.
    const missed = stateAfter([frame(8, [record('a')], { prev_revision: 6 })], state);
    expect(missed.commandsById.size).toBe(0);
    expect(missed.projectionSync).toMatchObject({ targetRevision: 8, commandIds: null });
    expect(stateAfter([projection(8, [])], missed).projectionSync).toBeNull();
    // What counts is `prev_revision`, not consecutive numbers: a frame that goes from 5 straight
    // to 8 is complete. A frame with revision 4 is older than the window and changes nothing.
    expect(entry(stateAfter([frame(8, [record('a')], { prev_revision: 5 })], state))).toBeDefined();
    expect(stateAfter([frame(4, [record('a')])], state)).toBe(state);
  });

  it("keeps the conversation's revision number if the update has no revision number", () => {
    const state = stateAfter([projection(5, []), frame(0, [record('a')], { prev_revision: null })]);
    expect(state.control?.revision).toBe(5);
    expect(entry(state)).toBeDefined();
  });

  it('ignores an update for another conversation', () => {
    const state = stateAfter([projection(5, [])]);
    // Revision 9 is newer than 5, so the conversation ID is the reason for ignoring the
    // projection. For a receipt, the ID is read from the command.
    const other = { ...projection(9, [record('a')]), conversation_id: 'c2' };
    const foreign = record('a', { command: { conversation_id: 'c2' } });
    expect(
      stateAfter([other, { type: 'receipt_applied', acceptance: receipt(foreign) }], state),
    ).toBe(state);
  });

  it.each([
    ['no prompt is missing', 4, ['old', 'sent', 'new'], true],
    ['a prompt is missing', 5, ['sent', 'new'], false],
  ])(
    'keeps previously loaded prompts only if no prompt is missing between them and the received prompts (%s)',
    (_name, execution_sequence, ids, historyComplete) => {
      // The old prompt has execution sequence 3. With 4, the new one follows directly, so the old
      // one stays and the history remains complete despite `has_more`. With 5, number 4 is
      // missing, so the old prompt is dropped. 'sent' stays in both cases, because it hasn't been
      // executed yet.
      const newer = record('new', { execution_sequence, state: 'processed' });
      const state = stateAfter([
        projection(1, [record('old', { execution_sequence: 3, state: 'processed' })]),
        submitted('sent'),
        projection(2, [newer], { has_more: true }),
      ]);
      expect([...state.commandsById.keys()]).toEqual(ids);
      expect(state).toMatchObject({ historyComplete, hasMore: !historyComplete });
    },
  );

  it('removes a queued prompt if the update no longer contains the prompt', () => {
    const waiting = (id: string, actor_sequence: number) => record(id, { actor_sequence });
    const done = { state: 'processed' } as const;
    const state = stateAfter([
      projection(1, [
        record('first', { ...done, execution_sequence: 1 }),
        waiting('ran', 2),
        waiting('waits', 3),
      ]),
      { type: 'receipt_applied', acceptance: receipt(waiting('later', 9)) },
      projection(2, [record('new', { ...done, actor_sequence: 8, execution_sequence: 7 })], {
        has_more: true,
        control: { phase: 'running', pending_command_ids: ['waits'] },
      }),
    ]);
    // 'first' goes because of the gap between the execution sequences 1 and 7, and 'ran' because
    // it is no longer pending. 'waits' is still named as pending. 'later' has actor sequence 9,
    // above the projection's highest, 8, so its absence there doesn't prove that it is gone.
    expect([...state.commandsById.keys()]).toEqual(['waits', 'later', 'new']);
  });

  it('adds older prompts from the history without overwriting the newer state of the chat', () => {
    // The page has revision 3, older than the window's 5. With the source `history_page`, its
    // prompts are added and it decides whether more history exists, but `control` keeps revision
    // 5.
    const page = projection(3, [record('a', { execution_sequence: 1, state: 'processed' })]);
    const state = stateAfter([
      projection(5, [], { has_more: true }),
      { type: 'projection_applied', projection: page, source: 'history_page' },
    ]);
    expect(state).toMatchObject({
      control: { revision: 5 },
      hasMore: false,
      historyComplete: true,
    });
    expect(entry(state)).toBeDefined();
  });
});

describe('a projection sync', () => {
  // Exactly the largest number of commands that a sync reads by name. Adding 'z' makes 51.
  const many = Array.from({ length: 50 }, (_, index) => `c${index}`);

  // The rows start from revision 7. A new ID means that a response to the earlier request no
  // longer suffices, for example because more commands are needed. If just the target rises, the
  // ID stays, and the result is checked against the target on arrival: revision 8 for target 9
  // leads to request 2. After a failure, the target at the start is compared with the current one.
  it.each<[string, ActorProjectionEvent[], object | null]>([
    ['is not requested for a revision that the window already has', [sync(7)], null],
    [
      'is requested for such a revision if `forceFresh` is set',
      [sync(7, [], { forceFresh: true })],
      { id: 1, forceFresh: true },
    ],
    [
      'reads the whole projection if one of the requests names no commands',
      [sync(8, ['a']), sync(9)],
      { id: 2, commandIds: null },
    ],
    [
      'reads all commands that were named',
      [sync(8, ['a']), sync(8, ['b'])],
      { id: 2, commandIds: ['a', 'b'] },
    ],
    [
      'keeps its ID if only the target revision rises',
      [sync(8, ['a']), sync(9, ['a'])],
      { id: 1, targetRevision: 9 },
    ],
    [
      'reads the whole projection instead of more than 50 commands',
      [sync(8, many), sync(8, ['z'])],
      { id: 2, commandIds: null },
    ],
    [
      'starts at once if one of the requests may not wait',
      [sync(8, undefined, { debounce: true }), sync(9)],
      { id: 1, debounce: false },
    ],
    [
      'is requested again if the result is older than the target revision',
      [sync(9), { type: 'projection_sync_applied', requestId: 1, projection: projection(8, []) }],
      { id: 2, targetRevision: 9, forceFresh: true },
    ],
    [
      'ignores the response to a request that was replaced',
      [
        sync(8, ['a']),
        sync(9),
        { type: 'projection_sync_applied', requestId: 1, projection: projection(9, []) },
      ],
      { id: 2, targetRevision: 9 },
    ],
    [
      'is requested again after a failure if a newer revision was announced in the meantime',
      [
        sync(8),
        sync(9),
        {
          type: 'projection_sync_failed',
          requestId: 1,
          targetRevisionAtStart: 8,
          retryUnversioned: false,
        },
      ],
      { id: 2, targetRevision: 9, forceFresh: true },
    ],
    [
      'is not requested again after a failure if no newer revision was announced',
      [
        sync(8),
        {
          type: 'projection_sync_failed',
          requestId: 1,
          targetRevisionAtStart: 8,
          retryUnversioned: true,
        },
      ],
      null,
    ],
  ])('%s', (_name, events, expected) => {
    const { projectionSync } = stateAfter(events, stateAfter([projection(7, [])]));
    // `toMatchObject` doesn't accept `null` as the expected value, so rows that expect no sync
    // need their own check.
    if (expected) expect(projectionSync).toMatchObject(expected);
    else expect(projectionSync).toBeNull();
  });
});

describe('a prompt from this window', () => {
  it("can't be marked as failed after the cloud service has accepted the prompt", () => {
    const sent = stateAfter([submitted('a')]);
    expect(stateAfter([submitted('a')], sent)).toBe(sent);
    const lost = stateAfter([failed('a')], sent);
    expect(entry(lost)).toMatchObject({ state: 'submission_failed', submissionFailedAt: 5 });
    const again = stateAfter([{ type: 'submission_reconciling', commandId: 'a' }], lost);
    expect(entry(again)).toMatchObject({ state: 'submitting', submissionError: null });
    // The receipt is applied to the state in which the submission had failed. The service's
    // acceptance outweighs the local failure and clears its error.
    const taken = stateAfter([{ type: 'receipt_applied', acceptance: receipt(record('a')) }], lost);
    expect(entry(taken)).toMatchObject({ state: 'pending', submissionError: null });
    const late: ActorProjectionEvent[] = [
      failed('a'),
      { type: 'submission_reconciling', commandId: 'a' },
      { type: 'submission_rejected', commandId: 'a' },
    ];
    // After the acceptance, none of the three local events may change anything, not even the
    // identity of the state. Before it, a rejection removes the prompt entirely, as the next check
    // shows.
    expect(stateAfter(late, taken)).toBe(taken);
    expect(
      stateAfter([{ type: 'submission_rejected', commandId: 'a' }], lost).commandsById.size,
    ).toBe(0);
  });

  it("still interrupts the running agent if the response to the prompt's submission arrives late", () => {
    const reserved = record('a', { interrupt_reserved: true, interrupt_deferred: true });
    const state = stateAfter([submitted('a'), frame(1, [reserved])]);
    // The receipt is built from a record without the two interrupt flags. It describes the prompt
    // at its acceptance, so it must not reset what the earlier frame has already reported.
    const late = stateAfter([{ type: 'receipt_applied', acceptance: receipt(record('a')) }], state);
    expect(entry(late)).toMatchObject({ interruptReserved: true, interruptDeferred: true });
  });
});

describe('the queue of prompts', () => {
  const running = { phase: 'running', active_command_id: 'run' } as const;
  // The records arrive as 'b', 'a', the reverse of their order in the queue, so a list that merely
  // kept the order of arrival would fail.
  const waiting = projection(5, [record('b', { actor_sequence: 3 }), record('a')], {
    control: { ...running, pending_command_ids: ['a', 'b'] },
  });
  const queue = (state: ConversationActorState) =>
    listQueuedCommands(state).map((queued: ActorCommandEntry) => queued.command.command_id);

  it('lists waiting prompts in their order, and hides them from the transcript', () => {
    const state = stateAfter([waiting, submitted('c')]);
    // 'c' comes last because the service hasn't given it a sequence number yet.
    expect(queue(state)).toEqual(['a', 'b', 'c']);
    expect([...queuedCommandIds(state)].sort()).toEqual(['a', 'b', 'c']);
  });

  // The last two columns are the prompts listed in the queue and the IDs hidden from the
  // transcript. They differ for a command that no user wrote, which appears in neither place. An
  // idle actor's next command isn't waiting for anything, so it belongs in the transcript.
  it.each<
    [string, Parameters<typeof projection>[2], Partial<ActorCommandRecord>, string[], string[]]
  >([
    [
      'does not contain the next command of an idle actor',
      { control: { pending_command_ids: ['a'] } },
      {},
      [],
      [],
    ],
    [
      'does not contain a reserved interruption',
      { control: { ...running, pending_command_ids: ['a'], reserved_interrupt_command_id: 'a' } },
      {},
      [],
      [],
    ],
    [
      'contains a deferred interruption',
      { control: running },
      { interrupt_deferred: true },
      ['a'],
      ['a'],
    ],
    [
      'hides a command that no user wrote',
      { control: { ...running, pending_command_ids: ['a'] } },
      { command: command('a', { metadata: { actor_origin: 'background_progress' } }) },
      [],
      ['a'],
    ],
  ])('%s', (_name, facts, held, listed, hidden) => {
    const state = stateAfter([projection(5, [record('a', held)], facts)]);
    expect(queue(state)).toEqual(listed);
    expect([...queuedCommandIds(state)]).toEqual(hidden);
  });

  it('shows a prompt that will interrupt the agent only if that prompt has to wait for another interruption', () => {
    const interrupt = command('i', { kind: 'interrupt', expected_active_command_id: 'run' });
    const event: ActorProjectionEvent = { type: 'local_submitted', command: interrupt };
    const free = stateAfter([projection(5, [], { control: running }), event]);
    expect(queue(free)).toEqual([]);
    // 'x' already holds the reservation, so 'i' can't interrupt yet and has to wait in the queue.
    const taken = { ...running, reserved_interrupt_command_id: 'x' };
    expect(queue(stateAfter([projection(5, [], { control: taken }), event]))).toEqual(['i']);
  });

  it('hides a prompt while it is being deleted, and lists it again if that fails', () => {
    const state = stateAfter([waiting, { type: 'queued_delete_requested', commandId: 'a' }]);
    expect(queue(state)).toEqual(['b']);
    // The ID stays in this set during the deletion. Otherwise the prompt would leave the queue and
    // show up in the transcript.
    expect(queuedCommandIds(state).has('a')).toBe(true);
    expect(queue(stateAfter([{ type: 'queued_mutation_failed', commandId: 'a' }], state))).toEqual([
      'a',
      'b',
    ]);
  });

  it('marks a prompt that is being added to the running turn, and removes the mark if the service refuses the prompt', () => {
    // `actor_sequence` identifies the refusal, while `revision` numbers the frame that carries it,
    // so one refusal can be delivered twice.
    const refused = (actor_sequence: number, revision: number) =>
      frame(
        revision,
        [record('a', { latest_promotion_outcome: { applied: false, actor_sequence } })],
        { control: running },
      );
    const state = stateAfter([
      waiting,
      refused(4, 6),
      { type: 'queued_steer_requested', commandId: 'a' },
      { type: 'queued_steer_dispatched', commandId: 'a' },
    ]);
    // The request ID ends in 4, the sequence of the refusal known when the request was made.
    // Receiving refusal 4 again in frame 7 says nothing about the new request, so the mark stays.
    // Refusal 5 is newer and therefore answers it.
    const intent = { activeCommandId: 'run', requestId: 'promote:a:4', dispatched: true };
    expect(entry(state)).toMatchObject({ queueMutation: 'steering', steeringIntent: intent });
    expect(entry(stateAfter([refused(4, 7)], state))?.steeringIntent).toEqual(intent);
    expect(entry(stateAfter([refused(5, 7)], state))).toMatchObject({
      queueMutation: null,
      steeringIntent: null,
    });
  });
});
