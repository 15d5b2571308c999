/*
 * Checks when streamed answer text is shown, hidden or dropped. The table feeds lists of events
 * through `updateAnswerPreview`, starting from a conversation that is still being opened, and
 * compares the visible text and the suppressed answer at the end. The order of events is what sets
 * the cases apart: the same delta is held back before `opened` and shown after it. The last test
 * covers the next stage, in which a preview is merged into the transcript rows.
 */
import { describe, expect, it } from 'vitest';
import { frame, projection, record, snapshot, stateAfter } from '../actor/actor-records-fixture';
import {
  type AnswerPreviewEvent,
  createAnswerPreviewState,
  type MessageRef,
  updateAnswerPreview,
} from './answer-preview';
import { applyAnswerPreview } from './apply-answer-preview';
import { buildTranscriptRows } from './build-transcript-rows';

/**
 * Both IDs must agree with the fixtures. A projection of another conversation would be ignored,
 * and `opened('a')` is expected to suppress exactly 'a-answer'.
 */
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
/**
 * The active message matters only if no answer of the conversation is shown or suppressed yet.
 * Without the argument, a reset can hide only an answer that the state already knows.
 */
const reset = (active?: string): AnswerPreviewEvent => ({
  type: 'reset',
  conversationId: 'c1',
  activeMessageId: active ? message(active).messageId : null,
});
const settled = (id: string): AnswerPreviewEvent => ({ type: 'settled', message: message(id) });

const runs = (id: string) => ({ control: { phase: 'running', active_command_id: id } }) as const;
/**
 * Without an ID no command is active, so the opening ends with nothing suppressed and later deltas
 * are shown at once.
 */
const opened = (id?: string): AnswerPreviewEvent => ({
  type: 'projection',
  projection: id ? projection(1, [record(id)], runs(id)) : projection(1, []),
});
/**
 * The cases use this only after `sent` with the same ID. A projection whose active command was
 * sent from this page ends the opening, whatever its kind.
 */
const pushed = (id: string): AnswerPreviewEvent => ({
  type: 'projection',
  projection: frame(2, [record(id)], runs(id)),
});

function outcome(events: AnswerPreviewEvent[]) {
  const { preview, suppressed } = events.reduce(
    updateAnswerPreview,
    createAnswerPreviewState('c1'),
  );
  // Answers that are merely held back don't appear here: a lone `delta('a', 'middle')` gives
  // [null, null], although 'a-answer' is in `heldBack`.
  return [preview && `${preview.messageId}: ${preview.content}`, suppressed?.messageId ?? null];
}

// The case with two prompts runs as follows. `sent('b')` makes the state collect text, so 'middle'
// is stored for 'a-answer'. `opened('a')` suppresses that answer but keeps the opening, because
// 'b' is still waiting. 'Begin' is then stored for 'b-answer', and `pushed('b')` shows it and
// leaves 'a-answer' suppressed.
describe('the streamed text of an answer', () => {
  it.each<[string, AnswerPreviewEvent[], ReturnType<typeof outcome>]>([
    [
      'is shown as it arrives',
      [opened(), delta('a', 'One '), delta('a', 'two')],
      ['a-answer: One two', null],
    ],
    [
      'is shown for the newest answer',
      [opened(), delta('a', 'One'), delta('b', 'Two')],
      ['b-answer: Two', null],
    ],
    ['is hidden while the chat is being opened', [delta('a', 'middle')], [null, null]],
    [
      'is hidden if the answer had begun before the chat was opened',
      [delta('a', 'middle'), opened('a'), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'is shown again for the next answer',
      [delta('a', 'middle'), opened('a'), settled('a'), delta('b', 'Begin')],
      ['b-answer: Begin', null],
    ],
    [
      'is shown if it answers a prompt that was sent while the chat was being opened',
      [sent('a'), delta('a', 'One '), pushed('a'), delta('a', 'two')],
      ['a-answer: One two', null],
    ],
    [
      'is shown for a new prompt, but not for the turn that was running before it',
      [sent('b'), delta('a', 'middle'), opened('a'), delta('b', 'Begin'), pushed('b')],
      ['b-answer: Begin', 'a-answer'],
    ],
    [
      'is hidden if the connection was lost while the chat was being opened',
      [sent('a'), delta('a', 'One '), reset(), delta('a', 'two'), pushed('a')],
      [null, 'a-answer'],
    ],
    [
      'disappears when the connection is lost',
      [opened(), delta('a', 'One'), reset(), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'is hidden if the connection was lost before any text arrived',
      [opened(), reset('a'), delta('a', 'more')],
      [null, 'a-answer'],
    ],
    [
      'is shown again after the whole text was sent once more',
      [opened(), reset('a'), replace('a', 'All '), delta('a', 'of it')],
      ['a-answer: All of it', null],
    ],
    [
      'is shown if the whole text was sent once more while the chat was being opened',
      [delta('a', 'middle'), replace('a', 'All '), delta('a', 'of it'), opened('a')],
      ['a-answer: All of it', null],
    ],
    [
      'does not replace the text of a newer answer',
      [opened(), reset('a'), delta('b', 'New'), replace('a', 'Old')],
      ['b-answer: New', null],
    ],
    [
      'disappears when it is replaced by an empty text',
      [opened(), delta('a', 'One'), replace('a', '')],
      [null, null],
    ],
    [
      'disappears when the record contains the answer',
      [opened(), delta('a', 'One'), settled('b'), settled('a')],
      [null, null],
    ],
  ])('%s', (_name, events, expected) => {
    expect(outcome(events)).toEqual(expected);
  });

  it("appears in the transcript until the cloud service has saved the answer's text", () => {
    const rowsWith = (units: ReturnType<typeof snapshot>['units']) => {
      const live = { state: 'processing', snapshot: snapshot('a', 1, { units }) } as const;
      return buildTranscriptRows(stateAfter([projection(1, [record('a', live)])]));
    };
    const preview = { ...message('a'), content: 'One' };
    const empty = rowsWith([]);
    const rows = applyAnswerPreview(empty, preview, 'c1');
    expect(rows[1]).toMatchObject({ answerText: { text: 'One' } });
    // Compared by identity: a row that the preview doesn't touch must stay the same object.
    expect(rows[0]).toBe(empty[0]);
    // A preview of another conversation must return the very same array.
    expect(applyAnswerPreview(empty, preview, 'c2')).toBe(empty);
    // The record already holds 'One two', so the shorter preview 'One' must not replace it or be
    // added to it.
    const told = rowsWith([{ type: 'text', data: { text: 'One two' } }]);
    expect(applyAnswerPreview(told, preview, 'c1')).toEqual(told);
  });
});
