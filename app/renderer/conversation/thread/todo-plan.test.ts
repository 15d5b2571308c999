import { describe, expect, it } from 'vitest';
import { projection, record, snapshot, stateAfter } from '../actor/actor-records-fixture';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import { extractTodoPlan, planRevisionKeys } from './todo-plan';

const DONE = { content: 'Done', status: 'completed' };
const OPEN = { content: 'Open', status: 'pending' };

const planOf = (id: string, items: object[]) => ({
  type: 'timeline_block',
  data: {
    block_id: `plan-${id}`,
    kind: 'todo_list',
    revision: 2,
    order: 1,
    data: { items, intent_summary: 'Tidy up', todo_revision: 5 },
  },
});

/** One turn after the other, each with its plans. */
const conversationOf = (...turns: object[][][]) =>
  projection(
    1,
    turns.map((plans, index) =>
      record(`t${index}`, {
        actor_sequence: index + 1,
        execution_sequence: index + 1,
        state: 'processed',
        snapshot: snapshot(`t${index}`, 1, {
          execution_sequence: index + 1,
          status: 'completed',
          units: plans.map((items, place) => planOf(`${index}.${place}`, items)),
        }),
      }),
    ),
  );
const shown = (...turns: object[][][]) =>
  extractTodoPlan(buildTranscriptRows(stateAfter([conversationOf(...turns)])), null);

describe('the plan above the composer', () => {
  it('is the newest one, with how far it is', () => {
    expect(shown([[OPEN]], [[OPEN], [DONE, OPEN]])).toEqual({
      revisionKey: 'plan-1.1:2:5',
      intentSummary: 'Tidy up',
      items: [DONE, OPEN],
      completedCount: 1,
      totalCount: 2,
      fromEarlierPrompt: false,
    });
  });

  it.each([
    ['a newest one without items hides older ones', [[[OPEN]], [[]]], undefined],
    ['one of an earlier prompt stays while something is open', [[[DONE, OPEN]], []], true],
    ['one of an earlier prompt goes when all is done', [[[DONE, DONE]], []], undefined],
    ['one of this prompt stays when all is done', [[[DONE]]], false],
  ])('%s', (_, turns, fromEarlierPrompt) => {
    expect(shown(...turns)?.fromEarlierPrompt).toBe(fromEarlierPrompt);
  });

  it('has the key that its projection brought it with', () => {
    expect(planRevisionKeys(conversationOf([[OPEN]]))).toEqual([shown([[OPEN]])?.revisionKey]);
  });
});
