/*
 * Checks which to-do plan is shown above the composer, when it is hidden, and that its key matches
 * the one read from the projection. Plans are written as nested arrays and pass through the real
 * state and transcript builders.
 */
import { describe, expect, it } from 'vitest';
import { projection, record, snapshot, stateAfter } from '../actor/actor-records-fixture';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import { extractTodoPlan, getTodoListRevisionIds } from './todo-plan';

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

/**
 * Creates a conversation for tests. Each argument is a turn with the to-do plans that the agent has written in it. Each
 * plan is a list of to-do items.
 */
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
/**
 * With null as the current turn, the last prompt in the rows decides whether a plan is from an
 * earlier one.
 */
const shown = (...turns: object[][][]) =>
  extractTodoPlan(buildTranscriptRows(stateAfter([conversationOf(...turns)])), null);

describe('the plan above the composer', () => {
  it('is the newest plan, with its progress', () => {
    // Turns and plans count from 0, so `1.1` is the second plan of the second turn. Its key adds
    // revision 2 and to-do revision 5 from `planOf`.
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
    ['no items', [[[OPEN]], [[]]], undefined],
    ['unfinished before the last prompt', [[[DONE, OPEN]], []], true],
    ['completed before the last prompt', [[[DONE, DONE]], []], undefined],
    ['completed after the last prompt', [[[DONE]]], false],
  ])(
    'is hidden if it has no items, or if all of them were completed before the last prompt (%s)',
    (_, turns, fromEarlierPrompt) => {
      // Undefined means that no plan was returned. In the first case the newest plan is empty, and
      // the older open plan doesn't replace it. In the next two, the empty last turn adds a prompt
      // after the plan.
      expect(shown(...turns)?.fromEarlierPrompt).toBe(fromEarlierPrompt);
    },
  );

  it("has the same revision key as the matching entry in the list of the chat's plans", () => {
    expect(getTodoListRevisionIds(conversationOf([[OPEN]]))).toEqual([
      shown([[OPEN]])?.revisionKey,
    ]);
  });
});
