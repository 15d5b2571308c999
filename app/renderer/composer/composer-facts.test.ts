/*
 * Checks how a set of composer conditions becomes a status, and how that status becomes key
 * actions, placeholders and button labels. `factsOf` lays a partial situation over the `idle`
 * baseline and runs the real `getComposerStatus`, so a change to the status rules can also break
 * the key and label tests. The small fixtures are shared and spread together, and a later spread
 * replaces whole fields of an earlier one.
 */
import { expect, it } from 'vitest';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { type ComposerConditions, getComposerStatus } from './composer-facts';
import { getComposerKeyAction, type PromptKey } from './composer-key-actions';
import {
  getAttachButtonLabel,
  getComposerPlaceholder,
  getVoiceButtonLabel,
} from './composer-labels';

/**
 * The baseline has nothing in the way of a prompt except that it is empty: with `hasText` alone
 * added, Enter sends. A new condition needs a neutral value here, or the other cases change their
 * meaning.
 */
const idle: ComposerConditions = {
  hasText: false,
  attachments: [],
  contextPills: [],
  chat: {},
  takesFiles: true,
  isSubmitting: false,
  isTurnRunning: false,
  takesSteers: true,
  isSteerReady: false,
};
/**
 * The cast allows an attachment with nothing but a status, which is the only attachment field that
 * `getComposerStatus` reads.
 */
const file = (status: ComposerAttachment['status']) => ({ status }) as ComposerAttachment;
const ready = { attachments: [file('ready')] };
/**
 * One unfinished upload outweighs the ready file: `areAttachmentsBusy` is true and
 * `hasReadyAttachments` is false.
 */
const busy = { attachments: [file('ready'), file('uploading')] };
const failed = { attachments: [file('error')] };
/**
 * `takesSteers` comes from `idle`, so these two fields complete the three that steering needs.
 */
const running = { isTurnRunning: true, isSteerReady: true };
const text = { hasText: true };
const locked = { chat: { isQuestionOpen: true } };
const loading = { chat: { isLoadingChat: true, areSettingsLoading: true } };
const blocked = { chat: { isModelUnavailable: true } };

/**
 * The merge is shallow: a situation with `chat` replaces the whole chat state, and two chat
 * fixtures in one situation leave only the last.
 */
const factsOf = (situation: Partial<ComposerConditions>) =>
  getComposerStatus({ ...idle, ...situation });

/**
 * Builds a key press from a name such as "Ctrl-Enter", which gives the key "Enter" with `ctrlKey`
 * set. By default the caret is at the start and the end at once, as in an empty field, so both
 * arrow keys can reach the history. `more` is spread last and replaces `caret` as a whole.
 */
const press = (keys: string, more: Partial<PromptKey> = {}): PromptKey => ({
  key: keys.split('-').at(-1) ?? '',
  shiftKey: keys.includes('Shift'),
  ctrlKey: keys.includes('Ctrl'),
  metaKey: keys.includes('Cmd'),
  altKey: keys.includes('Alt'),
  caret: { atStart: true, atEnd: true, isInBlock: false },
  isBrowsing: false,
  canRecall: false,
  ...more,
});

// The expected `null` leaves the key to the editor, while "nothing" swallows it. Where steering
// isn't possible, Ctrl+Enter falls back to what Enter does: with text and a ready file during a
// turn, `canSteer` is false but `isReadyToSend` is true, so the result is "send". A blocked chat
// makes both false, hence "nothing".
it.each([
  ['Enter', {}, 'nothing'],
  ['Enter', text, 'send'],
  ['Enter', ready, 'send'],
  ['Enter', { ...text, ...running }, 'send'],
  ['Enter', { ...text, ...locked }, 'nothing'],
  ['Enter', { ...text, ...loading }, 'send'],
  ['Enter', { ...text, ...blocked }, 'nothing'],
  ['Enter', { ...text, ...busy }, 'nothing'],
  ['Shift-Enter', text, null],
  ['Cmd-Enter', { ...text, ...running }, 'steer'],
  ['Ctrl-Enter', { ...text, ...running }, 'steer'],
  ['Ctrl-Enter', { ...text, ...running, isSteerReady: false }, 'send'],
  ['Ctrl-Enter', { ...text, ...running, takesSteers: false }, 'send'],
  ['Ctrl-Enter', { ...text, ...running, ...ready }, 'send'],
  ['Ctrl-Enter', { ...text, ...running, ...blocked }, 'nothing'],
  ['Ctrl-Enter', {}, 'nothing'],
  ['ArrowUp', {}, 'older'],
  ['Alt-ArrowUp', {}, null],
  ['ArrowDown', {}, 'newer'],
  ['a', text, null],
] as const)(
  'pressing %s in the message field in the situation %j triggers the action: %s',
  (keys, situation, action) => {
    expect(getComposerKeyAction(press(keys), factsOf(situation))).toBe(action);
  },
);

it("the up arrow key moves a queued message back into the message field if the field is empty and the user isn't browsing earlier prompts", () => {
  const canRecall = true;
  expect(getComposerKeyAction(press('ArrowUp', { canRecall }), factsOf({}))).toBe('recall');
  expect(getComposerKeyAction(press('ArrowUp', { canRecall }), factsOf(text))).toBe('older');
  expect(getComposerKeyAction(press('ArrowUp', { canRecall, isBrowsing: true }), factsOf({}))).toBe(
    'older',
  );
  // Away from the start of the text, the key has to move the cursor, even if a message could be
  // recalled.
  const caret = { atStart: false, atEnd: false, isInBlock: false };
  expect(getComposerKeyAction(press('ArrowUp', { canRecall, caret }), factsOf({}))).toBeNull();
});

it("pressing Enter in an empty list item or quotation doesn't send the prompt", () => {
  // Only `isInBlock` differs from the first Enter case of the table above, and it turns "nothing"
  // into `null`, so that the editor can end the list or quotation.
  const caret = { atStart: true, atEnd: true, isInBlock: true };
  expect(getComposerKeyAction(press('Enter', { caret }), factsOf({}))).toBeNull();
});

it.each(['ArrowUp', 'ArrowDown'])(
  'the key %s moves the cursor in a list within the prompt, unless the user is browsing earlier prompts',
  (key) => {
    // The caret is at both ends, so `isInBlock` alone causes the `null`. While browsing, that
    // check is skipped and the keys give "older" and "newer".
    const caret = { atStart: true, atEnd: true, isInBlock: true };
    expect(getComposerKeyAction(press(key, { caret }), factsOf(text))).toBeNull();
    expect(
      getComposerKeyAction(press(key, { caret, isBrowsing: true }), factsOf(text)),
    ).not.toBeNull();
  },
);

// The situations follow the precedence of the placeholders: a locked field wins over a running
// turn, and a turn that takes no steers gets the ordinary text. The "Ctrl+Enter" case relies on
// the shortcut label that `getLabelsForOperatingSystem` returns where the tests run.
it.each([
  [{}, 'How can I help you today?'],
  [ready, 'Add a message (optional)'],
  [running, 'Enter to queue • Ctrl+Enter to steer'],
  [{ ...running, isSteerReady: false }, 'Enter to queue'],
  [{ ...running, ...ready }, 'Enter to queue • attachments cannot be steered yet'],
  [{ ...running, takesSteers: false }, 'How can I help you today?'],
  [{ ...running, ...locked }, 'Waiting for chat...'],
])('in the situation %j, shows the placeholder: %s', (situation, placeholder) => {
  const facts = factsOf(situation);
  expect(getComposerPlaceholder(facts, { isDragging: false })).toBe(placeholder);
  // Dragging wins in every situation of the table, including the locked one.
  expect(getComposerPlaceholder(facts, { isDragging: true })).toBe('Drop files here...');
});

// A failed attachment counts as busy because its status isn't "ready", which is why one sentence
// covers both waiting and removing.
it.each([
  [text, undefined],
  [ready, undefined],
  [{}, 'Enter a message or add an attachment first.'],
  [{ ...text, isSubmitting: true }, 'Your message is being submitted.'],
  [{ ...text, ...blocked }, 'Connect an API key or subscription for this model.'],
  [
    { ...text, ...failed },
    'Wait for attachments to finish processing, or remove the failed attachment.',
  ],
])(
  'in the situation %j, gives this reason why the prompt can’t be sent: %s',
  (situation, reason) => {
    expect(factsOf(situation).sendRefusal).toBe(reason);
  },
);

it('explains why the buttons for attachments and voice input are disabled', () => {
  // Twenty files are exactly `MAX_ATTACHMENTS`, so `freeSlots` is 20 - 20 = 0. The single file of
  // the next check leaves 19.
  const full = factsOf({ attachments: Array.from({ length: 20 }, () => file('ready')) });
  expect(getAttachButtonLabel(full)).toEqual({
    title: 'Maximum 20 attachments',
    disabledReason: 'Remove an attachment first. The limit is 20.',
  });
  expect(getAttachButtonLabel(factsOf(ready))).toEqual({ title: 'Attach file' });
  expect(getAttachButtonLabel(factsOf({ takesFiles: false })).title).toBe(
    'Local tools are not ready',
  );
  const recorder = { isSupported: true, isStarting: false, isTranscribing: false };
  // An empty composer refuses to send but still allows voice input, because the label uses
  // `lockedReason` and not `sendRefusal`.
  expect(getVoiceButtonLabel(factsOf({}), recorder).disabledReason).toBeUndefined();
  expect(getVoiceButtonLabel(factsOf(locked), recorder).disabledReason).toBe(
    'Answer the agent’s question before you send a message.',
  );
  expect(getVoiceButtonLabel(factsOf({}), { ...recorder, isTranscribing: true })).toEqual({
    title: 'Transcribing…',
    disabledReason: 'The previous recording is being transcribed.',
  });
});
