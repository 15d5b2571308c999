import { describe, expect, it } from 'vitest';
import { frame, projection, record, snapshot, stateAfter } from '../actor/actor-records-fixture';
import {
  type AnswerPreviewEvent,
  createAnswerPreview,
  type MessageRef,
  stepAnswerPreview,
} from './answer-preview';
import { applyAnswerPreview } from './apply-answer-preview';
import { buildTranscriptRows } from './build-transcript-rows';

const message = (id: string): MessageRef => ({ conversationId: 'c1', messageId: `${id}-answer` });
const delta = (id: string, content: string): AnswerPreviewEvent => ({
  type: 'delta',
  answer: { ...message(id), content },
});
const replace = (id: string, content: string): AnswerPreviewEvent => ({
  type: 'replace',
  answer: { ...message(id), content },
});
const sent = (commandId: string): AnswerPreviewEvent => ({
  type: 'local_command',
  conversationId: 'c1',
  commandId,
});
const reset = (active?: string): AnswerPreviewEvent => ({
  type: 'reset',
  conversationId: 'c1',
  activeMessageId: active ? message(active).messageId : null,
});
const settled = (id: string): AnswerPreviewEvent => ({ type: 'settled', message: message(id) });

const runs = (id: string) => ({ control: { phase: 'running', active_command_id: id } }) as const;
const opened = (id?: string): AnswerPreviewEvent => ({
  type: 'projection',
  projection: id ? projection(1, [record(id)], runs(id)) : projection(1, []),
});
const pushed = (id: string): AnswerPreviewEvent => ({
  type: 'projection',
  projection: frame(2, [record(id)], runs(id)),
});

/** What shows in the end, and of which answer words are missing. */
function outcome(events: AnswerPreviewEvent[]) {
  const { preview, suppressed } = events.reduce(stepAnswerPreview, createAnswerPreview('c1'));
  return [preview && `${preview.messageId}: ${preview.content}`, suppressed?.messageId ?? null];
}

describe('the words of an answer that come ahead of its record', () => {
  it.each<[string, AnswerPreviewEvent[], ReturnType<typeof outcome>]>([
    [
      'show as they come',
      [opened(), delta('a', 'One '), delta('a', 'two')],
      ['a-answer: One two', null],
    ],
    [
      'show of the newest answer',
      [opened(), delta('a', 'One'), delta('b', 'Two')],
      ['b-answer: Two', null],
    ],
    ['do not show while the chat opens', [delta('a', 'middle')], [null, null]],
    [
      'do not show of an answer that was joined in its middle',
      [delta('a', 'middle'), opened('a'), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'show again of the next one',
      [delta('a', 'middle'), opened('a'), settled('a'), delta('b', 'Begin')],
      ['b-answer: Begin', null],
    ],
    [
      'show at once when they answer what was sent meanwhile',
      [sent('a'), delta('a', 'One '), pushed('a'), delta('a', 'two')],
      ['a-answer: One two', null],
    ],
    [
      'wait while another turn runs before what was sent',
      [sent('b'), delta('a', 'middle'), opened('a'), delta('b', 'Begin'), pushed('b')],
      ['b-answer: Begin', 'a-answer'],
    ],
    [
      'do not show when the connection broke before the chat was open',
      [sent('a'), delta('a', 'One '), reset(), delta('a', 'two'), pushed('a')],
      [null, 'a-answer'],
    ],
    [
      'go when the connection breaks, until the record has them',
      [opened(), delta('a', 'One'), reset(), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'may be missing from the very first',
      [opened(), reset('a'), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'are whole again after a replacement',
      [opened(), reset('a'), replace('a', 'All '), delta('a', 'of it')],
      ['a-answer: All of it', null],
    ],
    [
      'are whole after a replacement while the chat opens',
      [delta('a', 'middle'), replace('a', 'All '), delta('a', 'of it'), opened('a')],
      ['a-answer: All of it', null],
    ],
    [
      'leave those of a newer answer alone',
      [opened(), reset('a'), delta('b', 'New'), replace('a', 'Old')],
      ['b-answer: New', null],
    ],
    ['are taken back', [opened(), delta('a', 'One'), replace('a', '')], [null, null]],
    [
      'end with the record',
      [opened(), delta('a', 'One'), settled('b'), settled('a')],
      [null, null],
    ],
  ])('%s', (_name, events, expected) => {
    expect(outcome(events)).toEqual(expected);
  });

  it('stand in the row of their answer until it has words of its own', () => {
    const rowsWith = (units: ReturnType<typeof snapshot>['units']) => {
      const live = { state: 'processing', snapshot: snapshot('a', 1, { units }) } as const;
      return buildTranscriptRows(stateAfter([projection(1, [record('a', live)])]));
    };
    const preview = { ...message('a'), content: 'One' };
    const empty = rowsWith([]);
    const rows = applyAnswerPreview(empty, preview, 'c1');
    expect(rows[1]).toMatchObject({ answerText: { text: 'One' } });
    expect(rows[0]).toBe(empty[0]);
    expect(applyAnswerPreview(empty, preview, 'c2')).toBe(empty);
    const told = rowsWith([{ type: 'text', data: { text: 'One two' } }]);
    expect(applyAnswerPreview(told, preview, 'c1')).toEqual(told);
  });
});
