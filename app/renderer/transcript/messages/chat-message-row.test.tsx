/*
 * Tests transcript rows by rendering them as the page does, inside the platform and action
 * providers. Two base rows, a prompt and an answer, are copied and changed for each case, and
 * `row` wraps the result together with the handlers the case needs. A case often renders a second
 * version of a row over the first, because much of the behavior depends on what survives an
 * update: the revealed words, the activity label, an open editor. Pure helpers for timestamps and
 * word reveal are tested directly, with their inputs passed in.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ToolCallStatus } from '../../conversation/rows/timeline-block';
import type {
  AssistantTranscriptRow,
  NoticeTranscriptRow,
  TranscriptRow,
  UserTranscriptRow,
} from '../../conversation/rows/transcript-row';
import { createTemporaryPromptRows } from '../../conversation/sending/preparing-rows';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { PlatformProvider } from '../../services/platform/platform-provider';
import { ChatMessageRow, type ChatMessageRowProps } from './chat-message-row';
import { formatMessageTimestamp } from './message-timestamp';
import { type TranscriptActions, TranscriptActionsProvider } from './transcript-actions';
import { revealNextWords } from './use-word-reveal';

/**
 * The link in the content matters: double-clicking it must not start an edit, while
 * double-clicking the words beside it must.
 */
const prompt: UserTranscriptRow = {
  type: 'user',
  rowId: 'u',
  authorId: 'me',
  turnId: 'command',
  requestTurnId: null,
  messageId: 'm1',
  clientMessageId: 'c',
  content: 'Do it, as [told](https://example.com)',
  createdAt: 1,
  attachmentFilenames: null,
  contextPills: null,
};
/**
 * A completed turn without any output. Cases spread it and add what they test, so its empty fields
 * keep other parts of the row out of the way.
 */
const answer: AssistantTranscriptRow = {
  type: 'ai',
  rowId: 'a',
  turnId: 'command',
  requestTurnId: null,
  messageId: 'm2',
  status: 'completed',
  isStreaming: false,
  content: '',
  streamingMessages: null,
  timelineBlocks: null,
  answerText: null,
  artifactMetadata: null,
  assistantError: null,
  createdAt: 1,
  startedAt: 1,
  completedAt: 2,
  routingDecision: null,
  autoModelSelection: null,
  nextActions: [],
  hasPersistedNextActionsUnit: false,
};
/**
 * Spread this after `answer`, or the completed state of the base row wins.
 */
const live = { status: 'streaming', isStreaming: true, completedAt: null } as const;

/**
 * Returns an element instead of rendering it, so that the same helper serves `render` and
 * `rerender`. By default there are no actions, which means that buttons depending on a handler are
 * missing.
 */
function row(
  message: TranscriptRow,
  actions: TranscriptActions = {},
  facts: Partial<ChatMessageRowProps> = {},
) {
  return (
    <PlatformProvider>
      <TranscriptActionsProvider value={actions}>
        <ChatMessageRow message={message} {...facts} />
      </TranscriptActionsProvider>
    </PlatformProvider>
  );
}
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

afterEach(cleanup);

describe('a prompt', () => {
  it('is shown as it was typed', () => {
    render(row({ ...prompt, content: 'Write &lt; in **HTML**' }));
    // The typed entity stays as it is, although the Markdown around it is rendered.
    expect(screen.getByText(/Write/).textContent).toBe('Write &lt; in HTML');
  });

  it('updates its “Just now” label when the pointer enters its row', () => {
    // Fakes the date alone; real timers keep running.
    vi.useFakeTimers({ toFake: ['Date'] });
    render(row({ ...prompt, createdAt: Date.now() }));
    // Moving the clock doesn't render anything, so the old label is still there to be found. The
    // pointer event is what makes the row compute its time again.
    vi.setSystemTime(Date.now() + 120_000);
    fireEvent.pointerEnter(screen.getByText('Just now'));
    expect(screen.queryByText('Just now')).toBeNull();
    vi.useRealTimers();
  });

  it('opens a linked file', () => {
    const onOpenFile = vi.fn();
    render(row({ ...prompt, content: 'Read [the notes](docs/notes.txt)' }, { onOpenFile }));
    fireEvent.click(screen.getByRole('link', { name: 'the notes' }));
    expect(onOpenFile.mock.lastCall?.[0]).toBe('docs/notes.txt');
  });

  it('is edited in place, and stays editable when sending fails', async () => {
    const user = userEvent.setup();
    // Rejects the first call alone. The second attempt is given its success further down.
    const onResubmitMessage = vi.fn().mockRejectedValueOnce(new Error('Refused'));
    render(row(prompt, { onResubmitMessage }));
    await user.dblClick(screen.getByRole('link'));
    expect(screen.queryByRole('textbox')).toBeNull();
    await user.dblClick(screen.getByText(/Do it/));
    const field = () => screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Edit prompt' });
    expect(document.activeElement).toBe(field());
    // The caret stands at the end of the text, so typing continues the prompt instead of preceding
    // it.
    expect(field().selectionStart).toBe(prompt.content.length);

    await user.type(field(), ' now ');
    await user.click(button('Send'));
    // The spaces around the typed word are sent too: the text isn't trimmed.
    expect(onResubmitMessage).toHaveBeenCalledWith(`${prompt.content} now `, 'command');
    // Waits until the button has its normal name again, which shows that the failure has been
    // handled.
    const sendAgain = await screen.findByRole<HTMLButtonElement>('button', { name: 'Send' });
    expect(sendAgain.disabled).toBe(false);
    expect(field().value).toBe(`${prompt.content} now `);

    onResubmitMessage.mockResolvedValueOnce(undefined);
    await user.keyboard('{Control>}{Enter}{/Control}');
    // After a successful edit the text field is gone, so the focus has to go somewhere useful: the
    // button that opened the editor.
    await waitFor(() => expect(document.activeElement).toBe(button('Edit prompt')));
    expect(screen.queryByRole('textbox')).toBeNull();
  });

  it.each([true, false])(
    'gets the focus back after a failed edit only if no other field has the focus: %s',
    async (isFree) => {
      const user = userEvent.setup();
      // Sending replaces this with the promise's own reject function, which lets the test choose
      // when the request fails.
      let refuse = (_: Error) => {};
      const onResubmitMessage = () => new Promise<void>((_, reject) => (refuse = reject));
      render(
        <>
          <input aria-label="Message" />
          {row(prompt, { onResubmitMessage })}
        </>,
      );
      await user.click(button('Edit prompt'));
      await user.click(button('Send'));
      const other = screen.getByRole('textbox', { name: 'Message' });
      // Moves the focus while the request is pending, as a user would who goes on to write the
      // next message. The failure must then leave the focus there.
      if (!isFree) other.focus();
      // `act` waits for the updates that follow the rejection, so the focus can be compared right
      // after it.
      await act(async () => refuse(new Error('Refused')));
      const field = screen.getByRole('textbox', { name: 'Edit prompt' });
      expect(document.activeElement).toBe(isFree ? field : other);
      await user.click(button('Cancel'));
    },
  );

  it("keeps an unsent edit while its row isn't rendered, also when sending fails", async () => {
    const user = userEvent.setup();
    let refuse = (_: Error) => {};
    const onResubmitMessage = () => new Promise<void>((_, reject) => (refuse = reject));
    // The conversation's ID is needed here because the kept text is stored under it and the turn's
    // ID, as `command:c1`.
    const actions = { onResubmitMessage, conversationId: 'c1' };
    // Undefined means that no editor is open, whereas an empty string means an open editor whose
    // text was cleared. The test needs this difference.
    const words = () => screen.queryByRole<HTMLTextAreaElement>('textbox')?.value;
    const first = render(row(prompt, actions));
    await user.click(button('Edit prompt'));
    await user.clear(screen.getByRole('textbox'));
    expect(words()).toBe('');
    await user.type(screen.getByRole('textbox'), 'Do half of it');
    first.unmount();

    const second = render(row(prompt, actions));
    expect(words()).toBe('Do half of it');
    expect(screen.getByText('Edited message not sent yet')).not.toBeNull();
    // An editor that is restored with its row doesn't take the focus, since the user didn't just
    // open it.
    expect(document.activeElement).toBe(document.body);
    await user.click(button('Send'));
    second.unmount();
    const places = () => getUnsentTexts().list('edit');
    // A text that is being sent no longer counts as unsent, even though its row is gone.
    expect(places()).toEqual([]);
    render(row(prompt, actions));
    // The new row still knows about the request that an earlier row started, and therefore can't
    // send the text twice.
    expect(button('Sending…').disabled).toBe(true);
    await act(async () => refuse(new Error('Refused')));
    expect(button('Send').disabled).toBe(false);
    // The failure puts the text back among the unsent ones. It is stored with quotation marks, as
    // a JSON string.
    expect(places()).toEqual([['command:c1', '"Do half of it"']]);
    await user.click(button('Cancel'));
    expect(words()).toBeUndefined();
    // Cancelling discards the kept text as well as closing the editor.
    expect(places()).toEqual([]);
  });

  it('closes its editor on Escape, and can’t be edited while it is being sent', async () => {
    const { unmount } = render(row(prompt, { onResubmitMessage: vi.fn() }));
    fireEvent.click(button('Edit prompt'));
    fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Escape' });
    expect(screen.queryByRole('textbox')).toBeNull();
    unmount();
    // Without a handler for resubmitting, this row has no edit button. It stays in the document
    // beside the rows rendered next.
    render(row(prompt));
    const waiting = createTemporaryPromptRows(
      { ...prompt, commandId: 'c2', createdAt: '', attachmentFilenames: [], pills: [] },
      'me',
    );
    for (const message of waiting) render(row(message, { onResubmitMessage: vi.fn() }));
    // One match is the sent prompt, the other comes from the temporary rows. The check below
    // covers both: the first has no handler, and the second isn't editable in spite of its
    // handler.
    expect(screen.getAllByText(/Do it/)).toHaveLength(2);
    expect(screen.queryByRole('button', { name: 'Edit prompt' })).toBeNull();
  });

  it('is collapsed if it has more than 700 characters or many lines', () => {
    // jsdom does no layout, so the height is faked. A text with many lines is collapsed at 229 but
    // not at 228, the value set at the end.
    const height = vi.spyOn(Element.prototype, 'scrollHeight', 'get').mockReturnValue(229);
    const toggle = () => screen.queryByRole('button', { name: /^Show/ })?.textContent;
    // 700 characters on one line stay expanded although the faked height is already above the
    // limit. One more character collapses them.
    const { rerender } = render(row({ ...prompt, content: 'a'.repeat(700) }));
    expect(toggle()).toBeUndefined();
    rerender(row({ ...prompt, content: 'a'.repeat(701) }));
    fireEvent.click(button('Show more'));
    expect(toggle()).toBe('Show less');
    // At 24 characters, this text is collapsed for its lines and not for its length. It also
    // starts collapsed, although the previous text was expanded.
    rerender(row({ ...prompt, content: 'b\n'.repeat(12) }));
    expect(toggle()).toBe('Show more');
    // Browsers send this event before they reveal hidden content that a search in the page has
    // found. The prompt must expand, or the match would stay out of sight.
    fireEvent(screen.getByText(/^b/), new Event('beforematch', { bubbles: true }));
    expect(toggle()).toBe('Show less');
    height.mockReturnValue(228);
    rerender(row({ ...prompt, content: 'c\n'.repeat(12) }));
    expect(toggle()).toBeUndefined();
    height.mockRestore();
  });
});

// The first column is the current time, the second the time of sending. Neither has a time zone,
// so both are read as local time and the results are the same everywhere. A time five minutes in
// the future still gives `Just now`. Eleven minutes across midnight give `Yesterday`, because
// calendar days count and not hours. The year appears if it differs from the current one.
it.each([
  ['2026-03-01T12:00:30', '2026-03-01T12:00', 'Just now'],
  ['2026-03-01T12:00', '2026-03-01T12:05', 'Just now'],
  ['2026-03-01T12:00', '2026-03-01T09:05', 'Today, 9:05 AM'],
  ['2026-03-01T00:10', '2026-02-28T23:59', 'Yesterday, 11:59 PM'],
  ['2026-03-01T12:00', '2026-02-01T09:05', 'Feb 1, 9:05 AM'],
  ['2026-03-01T12:00', '2025-12-31T09:05', 'Dec 31, 2025, 9:05 AM'],
])('at %s, formats the time of a prompt that was sent at %s as: %s', (now, time, expected) => {
  // Formatted times can contain a narrow no-break space before AM or PM, so any whitespace is made
  // a plain space before the comparison.
  expect(formatMessageTimestamp(Date.parse(time), Date.parse(now)).replace(/\s/g, ' ')).toBe(
    expected,
  );
});

describe('an answer', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  // The timers change state, so `act` is needed to have the result rendered before it is read.
  const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));
  const shown = () => document.querySelector('.answer-stream')?.textContent;
  const words = (text: string) => ({ ...answer, answerText: { text, blocks: [] } });

  it('appears word by word while it is being written, and completely at the end', () => {
    // jsdom has no `matchMedia`, so the test supplies one that matches no query.
    vi.stubGlobal('matchMedia', () => ({ matches: false }));
    const text = 'The first words of it';
    const { rerender } = render(row({ ...words(text), ...live }, {}, { turnRunning: true }));
    expect(shown()).toBe('');
    // One word appears per 80 ms here: a twelfth of five words is less than one, and at least one
    // is revealed. Another 160 ms add two.
    pass(80);
    expect(shown()).toBe('The');
    pass(160);
    expect(shown()).toBe('The first words');
    // The new text doesn't continue the shown one, so the reveal starts again from nothing.
    rerender(row({ ...words('Another text'), ...live }, {}, { turnRunning: true }));
    expect(shown()).toBe('');
    const blocks = [{ blockId: 'b', sourceKind: 'assistant_summary' as const, text }];
    const element = document.querySelector('.answer-stream');
    rerender(row({ ...answer, answerText: { text, blocks } }));
    expect(shown()).toBe(text);
    // The finished text arrives with a block ID it didn't have before, yet the element must be the
    // same one. This is why `AssistantTurn` uses a text's position as its key.
    expect(document.querySelector('[data-block-id="b"]')).toBe(element);
  });

  it('is shown as an error only after the turn has ended', () => {
    // The stored text holds an answer, the marker and the error. While the turn runs, no error
    // card appears; afterwards `429` gives the title and the part before the marker remains as the
    // answer.
    const failed = { ...answer, content: 'Half.\n\nSorry, I encountered an error: 429' };
    const { rerender } = render(row({ ...failed, ...live }, {}, { turnRunning: true }));
    expect(screen.queryByText('Technical details')).toBeNull();
    rerender(row(failed, { onRetryMessage: vi.fn() }));
    expect(screen.getByText('The provider rate limit reached')).not.toBeNull();
    expect(screen.getByText('Half.')).not.toBeNull();
    expect(button('Retry').disabled).toBe(false);
  });

  it("is preceded by a label of the agent's activity", () => {
    // Builds a running turn with a single tool call, whose label and status vary.
    const doing = (activity_label?: string, status?: ToolCallStatus): TranscriptRow => ({
      ...answer,
      ...live,
      timelineBlocks: [
        {
          block_id: 'b',
          kind: 'assistant_trace',
          order: 0,
          groups: [
            { tool_calls: [{ tool_call_id: 't', tool_name: 'read', activity_label, status }] },
          ],
        },
      ],
    });
    const running = { turnRunning: true, showStreamingIndicator: true };
    const label = () => document.querySelector('.working-indicator__label')?.textContent;
    const { rerender } = render(row({ ...answer, ...live }, {}, running));
    expect(label()).toBe('Churning…');
    // One mounted row goes through these cases in order, so the label kept in its state carries
    // over from each case to the next. The blank label must not replace `Reading…`, but a
    // completed call must not leave it behind either.
    for (const [told, status, expected] of [
      [undefined, undefined, 'Thinking…'],
      ['Reading', 'running', 'Reading…'],
      [' ', 'running', 'Reading…'],
      ['Reading', 'completed', 'Thinking…'],
    ] as const) {
      rerender(row(doing(told, status), {}, running));
      expect(label()).toBe(expected);
    }
    // The tool call still has its label, so this shows that a pause takes precedence.
    const pause = { block_id: 'p', kind: 'markdown', order: 1, status: 'paused' } as const;
    const busy = doing('Reading') as AssistantTranscriptRow;
    const timelineBlocks = [...(busy.timelineBlocks ?? []), pause];
    rerender(row({ ...busy, timelineBlocks }, {}, running));
    expect(label()).toBe('Waiting…');
    // Once there is answer text, the indicator disappears, even though the turn is still live.
    rerender(row({ ...words('Done'), ...live }, {}, running));
    expect(label()).toBeUndefined();
  });
});

it("reveals a twelfth of an answer's hidden words at a time, and at least one", () => {
  const text = 'word '.repeat(30);
  // A twelfth of 30 words is 2.5, which is rounded up to 3.
  expect(revealNextWords(text, '')).toBe('word '.repeat(3));
  // If the shown text isn't the beginning of the answer, the reveal starts over.
  expect(revealNextWords(text, 'other')).toBe('word '.repeat(3));
  expect(revealNextWords('wor', 'word ')).toBe('wor');
  // Words are also found in text without spaces. A twelfth of twelve equal sentences is one
  // sentence, including its punctuation.
  expect(revealNextWords('先保存，再说。'.repeat(12), '')).toBe('先保存，再说。');
});

describe('a failed answer', () => {
  const error = { code: 'provider_overloaded', message: 'Too busy' };
  it('offers a retry unless the error is permanent or a retry is already queued', () => {
    const onRetryMessage = vi.fn(async () => {});
    const failed = (assistantError: object) =>
      row({ ...answer, assistantError } as typeof answer, { onRetryMessage });
    const { rerender } = render(failed(error));
    fireEvent.click(button('Retry'));
    // The handler gets the turn's ID, not the message's ID or the click event.
    expect(onRetryMessage).toHaveBeenCalledWith('command');
    rerender(failed({ ...error, retryable: false }));
    expect(screen.queryByRole('button', { name: 'Retry' })).toBeNull();
    // The error itself would allow a retry here, so it is the queued one that removes the button.
    const waiting = { ...answer, assistantError: error, isRetryQueued: true } as typeof answer;
    rerender(row(waiting, { onRetryMessage }));
    expect(screen.queryByRole('button', { name: 'Retry' })).toBeNull();
    // `getByText` throws if the notice is missing, which makes this line an assertion.
    screen.getByText('The agent will try again');
  });
});

it.each(['canceled', 'failed', 'interrupted'] as const)(
  'an answer with the status “%s” says which coding agent has worked on it, but has no button to copy it',
  (status) => {
    // A call of a coding agent is enough to keep the footer in a turn that didn't complete. The
    // copy button in the same footer depends on completion and stays away.
    const call = { tool_call_id: 't', tool_name: 'codex', icon_kind: 'codex' };
    const groups = [{ tool_calls: [call] }];
    const timelineBlocks = [{ block_id: 'b', kind: 'assistant_trace', order: 0, groups } as const];
    render(row({ ...answer, status, timelineBlocks } as unknown as typeof answer));
    expect(screen.getByRole('button', { name: /^Codex/ })).toBeTruthy();
    expect(screen.queryByRole('button', { name: 'Copy response' })).toBeNull();
  },
);

// The row's content is empty, so the text comes from the notice. A model without a label is named
// `Unknown model` instead of leaving a gap in the sentence.
it.each<[NoticeTranscriptRow['notice'], string]>([
  [{ kind: 'context-compacted' }, 'Context compacted'],
  [{ kind: 'model-change', label: '', provider: '' }, 'Model changed to Unknown model'],
])('shows the notice %j between two turns', (notice, text) => {
  render(row({ type: 'notice', rowId: 'n', content: '', notice }));
  expect(screen.getByRole('status').textContent).toBe(text);
});
