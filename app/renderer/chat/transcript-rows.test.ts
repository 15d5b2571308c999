/*
 * Exercises the steps that turn conversation state into what the chat displays: choosing visible
 * rows, placing notices between them, tracking the latest prompt of a chat, and reporting finished
 * commands, loading and permission waits. Most tests pass small hand-built rows to pure functions.
 * The notice hook and FinishedCommands keep state, so their tests depend on the order of renders
 * and calls. Several assertions use toBe instead of toEqual to pin down that unchanged input comes
 * back as the same object.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { projection, record, stateAfter } from '../conversation/actor/actor-records-fixture';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { loadDeviceIdentity } from '../services/session/device-identity';
import type { LatestUserTurn } from './chat-page-props';
import { FinishedCommands } from './finished-commands';
import { createPreparingTurn, updateLatestTurn } from './latest-user-turn';
import { addModelChangeNotice, createNoticeAfter, insertNotices } from './transcript-notices';
import { isLoadingTurnMessages } from './turn-progress';
import { describeRemotePermissionRequest, replacePermissionStatusText } from './turn-rows';
import { useTranscriptNotices } from './use-transcript-notices';
import { getSuggestedNextActions, getVisibleRows } from './visible-rows';

/**
 * Extra facts are spread last, so they override the defaults. The row ID and message ID are the
 * same here.
 */
const prompt = (id: string, content = 'Hello', facts = {}) =>
  ({
    type: 'user',
    rowId: id,
    messageId: id,
    content,
    attachmentFilenames: null,
    ...facts,
  }) as TranscriptRow;
/**
 * By default a finished answer with one suggested action; tests override single fields to make it
 * empty or streaming.
 */
const answer = (id: string, facts = {}) =>
  ({
    type: 'ai',
    rowId: id,
    messageId: id,
    turnId: 'turn',
    status: 'completed',
    isStreaming: false,
    content: 'Yes',
    timelineBlocks: null,
    streamingMessages: null,
    answerText: null,
    assistantError: null,
    completedAt: 1,
    nextActions: [{ id: 'go', label: 'Go on', prompt: 'Go on', hints: null }],
    ...facts,
  }) as TranscriptRow;
const idsOf = (rows: readonly TranscriptRow[]) => rows.map(({ rowId }) => rowId);

it('shows all messages with content, including a prompt that is still being prepared', () => {
  // "p1" is in both lists but may appear once. "empty" holds just a space and is dropped, "files"
  // has no text but stays for its attachment, and "live" has no content of its own yet.
  const rows = getVisibleRows({
    messages: [
      prompt('p1'),
      answer('empty', { content: ' ' }),
      prompt('files', '', { attachmentFilenames: ['att'] }),
      answer('live', { content: '', isStreaming: true }),
    ],
    preparingMessages: [prompt('p1'), prompt('next')],
    answerPreview: { conversationId: 'c1', messageId: 'live', content: 'Well' },
    previewConversationId: 'c1',
  });
  expect(idsOf(rows)).toEqual(['p1', 'files', 'live', 'next']);
  // Row 2 is "live": the preview with the matching message ID supplies its text.
  expect(rows[2]).toMatchObject({ answerText: { text: 'Well' } });
  // These rows end with a prompt that is still being prepared, so there are no suggestions,
  // although "live" carries one. A finished answer alone yields its single action.
  expect(getSuggestedNextActions(rows)).toEqual([]);
  expect(getSuggestedNextActions([answer('a')])).toHaveLength(1);
});

it('a notice about a model change appears after the messages that were sent before the change', () => {
  const rows = [prompt('p'), answer('a')];
  const model = (label: string) => ({ kind: 'model-change', label, provider: 'openai' }) as const;
  // Created from an empty transcript, both notices have no preceding row IDs, which marks them as
  // made before the first message.
  const [first, second] = ['One', 'Two'].map((label) => createNoticeAfter([], model(label)));
  const later = createNoticeAfter(rows.slice(0, 1), model('Three'));
  // Refers to a row that is absent from the rows below, as if its message had been summarized
  // away.
  const summed = createNoticeAfter([answer('gone')], { kind: 'context-compacted' });
  if (!first || !second) throw new Error('No notices');
  // Adding "Two" filters out "One", since both ID lists are empty (0 + 0). Adding "Three" keeps
  // "Two", because its own list has one ID (0 + 1 > 0).
  const notices = [first, second, later].reduce<(typeof first)[]>(addModelChangeNotice, []);
  // The second model change replaces the first one, because no message was sent between them.
  expect(notices.map(({ id }) => id)).toEqual([second.id, later.id]);
  // With no rows, model notices stay hidden; only a summary notice would be shown in an empty
  // transcript.
  expect(insertNotices([], notices)).toEqual([]);
  expect(insertNotices(rows, [])).toBe(rows);
  // "Two" precedes all messages, "Three" follows "p", and the summary notice goes to the end
  // because its row is gone. A model notice in that position would be left out.
  expect(idsOf(insertNotices(rows, [...notices, summed]))).toEqual([
    `model-change:${second.id}`,
    'p',
    `model-change:${later.id}`,
    'a',
    `context-compacted:${summed.id}`,
  ]);
});

it('shows the notice about a new model after the queued prompts that still use the previous model', () => {
  const before = [prompt('p'), answer('a')];
  // Both prompts are queued when the model changes, but only "next" gets rows later; "withdrawn"
  // must not disturb the placement.
  const queue = ['next', 'withdrawn'].map((inputId) => ({ inputId }));
  const { result, rerender } = renderHook(
    ({ rows }) => useTranscriptNotices('c', { rows, liveRows: rows }, queue, false),
    { initialProps: { rows: before } },
  );
  act(() => result.current.modelChanged('Two', 'openai'));
  const typesShown = () => result.current.shownRows.map(({ type }) => type);
  expect(typesShown()).toEqual(['user', 'ai', 'notice']);
  const queued = [prompt('command:next:user'), answer('command:next:assistant')];
  // The rows of "next" arrive after the notice was created, yet the notice moves below them.
  // "later" was not in the queue, so it stays underneath.
  rerender({ rows: [...before, ...queued, prompt('later')] });
  expect(typesShown()).toEqual(['user', 'ai', 'user', 'ai', 'notice', 'user']);
  // With the answer and the queued rows gone, the notice falls back to "p", the last remaining row
  // it refers to.
  rerender({ rows: before.slice(0, 1) });
  expect(typesShown()).toEqual(['user', 'notice']);
});

it('names a new chat after its first prompt, even if more prompts follow immediately', () => {
  const chat = { conversationId: null, chatSessionKey: 'page', projectId: 'shop' };
  // The chat has no conversation ID yet, so the session key "page" is what ties successive turns
  // to the same chat.
  const first = createPreparingTurn(null, chat, { commandId: 'a', goal: 'Build it' });
  const next = { title: 'Build it', text: 'Test it' };
  // Title and text part ways here: the title stays with the first prompt while the text follows
  // the newest one. Both functions have to keep to this.
  expect(createPreparingTurn(first, chat, { commandId: 'b', goal: 'Test it' })).toMatchObject(next);
  expect(updateLatestTurn(first, chat, 'Test it', true)).toMatchObject(next);
});

it('the latest prompt of a new chat is kept when the chat receives an ID', () => {
  const chat = { conversationId: null, chatSessionKey: 'page', projectId: 'shop' };
  const preparing = createPreparingTurn(null, chat, {
    commandId: 'c',
    goal: 'Build it\nwith care',
  });
  // The title is the first line of the prompt, while the text keeps both lines.
  expect(preparing).toMatchObject({ title: 'Build it', text: 'Build it\nwith care' });
  const named = { ...chat, conversationId: 'c1' };
  // No new prompt is passed, so the turn is kept and merely gains the conversation ID.
  expect(updateLatestTurn(preparing, named, null, true)).toEqual({ ...preparing, ...named });
  expect(updateLatestTurn(preparing, chat, null, false)).toBeNull();
  const other: LatestUserTurn = { ...preparing, chatSessionKey: 'other' };
  // A turn with another session key is returned untouched while there is no prompt for this chat;
  // the next assertion shows that a new prompt replaces it.
  expect(updateLatestTurn(other, chat, null, false)).toBe(other);
  expect(updateLatestTurn(other, chat, 'Next', false)).toMatchObject({ ...chat, text: 'Next' });
});

it('FinishedCommands.take returns each finished command only once', () => {
  const finished = new FinishedCommands();
  type State = 'processing' | 'processed';
  // Each call builds a fresh state but uses the same FinishedCommands, so whatever is remembered
  // between calls lives in that object. The inner state shadows the parameter, giving each extra
  // command its own state.
  const take = (state: State, readLater: Record<string, State> = {}) => {
    const commands = [
      ...Object.entries(readLater).map(([id, state]) => record(id, { actor_sequence: 0, state })),
      record('old', { state: 'processed' }),
      record('new', { state }),
    ];
    const { commandsById } = stateAfter([projection(1, commands)]);
    return finished
      .take(commandsById.values())
      .map(({ entry, hasRunHere }) => [entry.command.command_id, hasRunHere]);
  };
  // "old" is already processed when first seen, so it is reported as not having run here. "new" is
  // still processing and is held back.
  expect(take('processing')).toEqual([['old', false]]);
  // "new" was seen processing in the call before, hence true. "old" is not reported a second time.
  expect(take('processed')).toEqual([['new', true]]);
  expect(take('processed')).toEqual([]);
  // "history" first turns up in a later call, already processed, and is not reported. "at work" is
  // noted as processing, which is why the next call returns it with true.
  expect(take('processed', { history: 'processed', 'at work': 'processing' })).toEqual([]);
  expect(take('processed', { 'at work': 'processed' })).toEqual([['at work', true]]);
});

it('during a turn, the chat shows a loading indicator for newer messages unless an answer is being streamed', () => {
  // The baseline for a turn in progress without an answer row; the assertions below change one
  // fact at a time.
  const facts = {
    rows: [prompt('p')],
    stoppableCommandId: 'turn',
    activeAssistantMessageId: null,
    hasConversation: true,
    isLoading: false,
    isSyncing: true,
    access: { turnHostUnavailable: false, turnConnectionInterrupted: false },
  };
  const live = answer('live', { status: 'streaming', completedAt: null });
  expect(isLoadingTurnMessages(facts)).toBe(true);
  // A streaming answer already shows progress, so the indicator disappears although isSyncing is
  // still true.
  expect(isLoadingTurnMessages({ ...facts, rows: [live] })).toBe(false);
  expect(isLoadingTurnMessages({ ...facts, stoppableCommandId: null })).toBe(false);
});

it('replacePermissionStatusText changes only the status of steps that wait for a permission', () => {
  const steps = (...texts: string[]) =>
    answer('a', {
      timelineBlocks: [{ groups: [{ tool_calls: texts.map((status_text) => ({ status_text })) }] }],
    });
  // Waiting for the host counts as waiting for a permission too, so both texts are replaced and
  // "Running" stays.
  const asked = steps('Waiting for permission', 'Running', 'Waiting for the host');
  expect(replacePermissionStatusText('', asked)).toEqual(steps('', 'Running', ''));
  // Nothing matches, so the very same row object must come back, not an equal copy.
  const other = steps('Running', 'Reading');
  expect(replacePermissionStatusText('', other)).toBe(other);
});

it("if an agent is waiting for the user's permission on another computer, the chat names that computer", async () => {
  vi.stubGlobal('DesktopBridge', { getDeviceIdentity: async () => ({ device_id: 'laptop' }) });
  // The description below is computed synchronously, so the identity of this computer, "laptop",
  // has to be loaded first.
  await loadDeviceIdentity(false);
  const on = (host_runtime: Conversation['host_runtime'], access_role = 'host') =>
    describeRemotePermissionRequest({ access_role, host_runtime } as Conversation);
  const desk = { device_id: 'desk', device_name: 'Desk' };
  // The host runs on "desk", not on this computer, so its name is shown. The same user role on
  // "laptop" gives null, and so does a collaborator's view of "desk".
  expect(on(desk)).toBe('Waiting for permission on Desk');
  expect(on({ device_id: 'laptop', device_name: 'Laptop' })).toBeNull();
  expect(on(desk, 'collaborator')).toBeNull();
});
