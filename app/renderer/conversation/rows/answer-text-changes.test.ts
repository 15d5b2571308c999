/*
 * Checks when a new conversation state differs so little from the drawn one that redrawing a
 * single answer is enough, and that doing so gives the same rows as building the whole transcript.
 * `after` wraps a change in a projection with one command, `a`, and puts it through the real
 * reducer on top of an earlier state. Each case therefore compares a state at revision 1 with its
 * successor at revision 2.
 */
import { expect, it } from 'vitest';
import type { ActorControl, SnapshotUnit } from '../../services/cloud/actors/actor-records';
import {
  actorProjectionReducer,
  createConversationActorState,
} from '../actor/actor-projection-reducer';
import { frame, record, snapshot, text } from '../actor/actor-records-fixture';
import type { ConversationActorState } from '../actor/actor-state';
import { haveOnlyAnswerTextsChanged, withLatestAnswerText } from './answer-text-changes';
import { buildTranscriptRows } from './build-transcript-rows';

const RUNNING = { phase: 'running', active_command_id: 'a' } as const;

interface Change {
  units: SnapshotUnit[];
  control?: Partial<ActorControl>;
  snapshot?: object;
  record?: object;
}

/**
 * Overrides are spread after the defaults, so a case can end the turn or change its metadata while
 * the rest stays as in the drawn state.
 */
function after(state: ConversationActorState, revision: number, news: Change) {
  const answer = record('a', {
    execution_sequence: 1,
    state: 'processing',
    snapshot: snapshot('a', revision, { units: news.units, ...news.snapshot }),
    ...news.record,
  });
  const projection = frame(revision, [answer], { control: { ...RUNNING, ...news.control } });
  return actorProjectionReducer(state, { type: 'projection_applied', projection });
}

/**
 * The id depends only on kind and scope, so the same block at two revisions differs in nothing but
 * `revision` and `content`.
 */
const block = (kind: string, scope: string, revision: number, content: string): SnapshotUnit => ({
  type: 'timeline_block',
  data: { block_id: `${kind} ${scope}`, kind, scope, order: 1, revision, data: { content } },
});

// The first text counts as a bigger change because the comparison reduces each text to whether it
// is non-blank: '' gives false and 'Good' gives true, while 'Good' and 'Good day' both give true.
it.each<[string, boolean, SnapshotUnit[], Change]>([
  ['more text', true, [text('Good')], { units: [text('Good day')] }],
  [
    'more text in a block',
    true,
    [block('markdown', 'final', 1, 'Good')],
    { units: [block('markdown', 'final', 2, 'Good day')] },
  ],
  ['the first text', false, [text('')], { units: [text('Good')] }],
  [
    'more text in an intermediate note',
    false,
    [block('markdown', 'intermediate', 1, 'Wait')],
    { units: [block('markdown', 'intermediate', 2, 'Wait for me')] },
  ],
  [
    'an additional block',
    false,
    [text('Good')],
    { units: [text('Good'), block('diff', 'final', 1, '')] },
  ],
  [
    'a request to stop',
    false,
    [text('Good')],
    { units: [text('Good')], snapshot: { metadata: { stop_phase: 'stopping' } } },
  ],
  [
    'the end of the turn',
    false,
    [text('Good')],
    { units: [text('Good')], record: { state: 'processed' }, snapshot: { status: 'completed' } },
  ],
  [
    'a queued prompt',
    false,
    [text('Good')],
    { units: [text('Good')], control: { pending_command_ids: ['b'] } },
  ],
])('tells whether only answer text has changed after %s: %s', (_news, isOnlyWords, units, news) => {
  const drawn = after(createConversationActorState('c1'), 1, { units });
  expect(haveOnlyAnswerTextsChanged(drawn, after(drawn, 2, news))).toBe(isOnlyWords);
});

it('updates a rendered row with the latest text of its answer', () => {
  const drawn = after(createConversationActorState('c1'), 1, { units: [text('Good')] });
  const now = after(drawn, 2, { units: [text('Good day')] });
  const rows = buildTranscriptRows(drawn).map((row) => withLatestAnswerText(row, now));
  expect(rows).toEqual(buildTranscriptRows(now));
  // The newer state has no text for the answer, so the drawn row must come back as the same
  // object.
  const ahead = after(drawn, 2, { units: [] });
  const [prompt, answer] = buildTranscriptRows(drawn);
  expect(prompt && withLatestAnswerText(prompt, ahead)).toBe(prompt);
  expect(answer && withLatestAnswerText(answer, ahead)).toBe(answer);
});
