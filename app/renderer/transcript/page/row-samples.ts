/*
 * Builds transcript rows as plain data. Small builders fill in a complete row and take a `facts`
 * argument that overrides single fields: `running` and `failed` build on `answer`, while `trace`
 * and `createAnswerBlocks` make the timeline within it. Times are counted from `NOW`, taken once
 * at load, and ids come from one counter, so they depend on the order of the calls.
 * `resolveAttachment` and `modelCatalog` supply what the rows refer to by id.
 */
import type { AttachmentResolution } from '../../attachments/composer-attachment';
import type { ContextPill } from '../../conversation/pills/context-pill';
import type { TimelineBlock, TraceGroup } from '../../conversation/rows/timeline-block';
import type {
  AssistantTranscriptRow,
  NoticeTranscriptRow,
  TranscriptRow,
  UserTranscriptRow,
} from '../../conversation/rows/transcript-row';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';
import type { CatalogModel } from '../../services/cloud/credentials/model-selection';
import { answers } from './answers';

/** Sample prompts, answers and notices in all their states. `npm run transcript` opens a page that shows them. */

const NOW = Date.now();
const MINUTE = 60_000;

/**
 * Rows, blocks and the tool call draw from the same counter, so their ids don't collide. It is
 * also read directly for the `order` of a block.
 */
let count = 0;
const nextId = () => `sample-${++count}`;

/**
 * One id serves the row, turn and message, since each sample prompt begins a turn of its own.
 * `facts` is spread last and thereby wins over the defaults.
 */
function prompt(content: string, facts: Partial<UserTranscriptRow> = {}): UserTranscriptRow {
  const id = nextId();
  return {
    type: 'user',
    rowId: id,
    authorId: 'host',
    turnId: id,
    requestTurnId: null,
    messageId: id,
    clientMessageId: id,
    content,
    createdAt: NOW - 20 * MINUTE,
    attachmentFilenames: null,
    contextPills: null,
    ...facts,
  };
}

/**
 * `seconds` is the time that the turn took, counted from a start 20 minutes before `NOW`. With 72,
 * it is completed 18 minutes and 48 seconds before `NOW`. The content is empty by default, so a
 * caller has to pass `content` or timeline blocks for a text to appear.
 */
function answer(seconds: number, facts: Partial<AssistantTranscriptRow>): AssistantTranscriptRow {
  const id = nextId();
  return {
    type: 'ai',
    rowId: id,
    turnId: id,
    requestTurnId: null,
    messageId: id,
    status: 'completed',
    isStreaming: false,
    content: '',
    streamingMessages: null,
    timelineBlocks: null,
    answerText: null,
    artifactMetadata: null,
    assistantError: null,
    createdAt: NOW - 19 * MINUTE,
    startedAt: NOW - 20 * MINUTE,
    completedAt: NOW - 20 * MINUTE + seconds * 1000,
    routingDecision: null,
    autoModelSelection: null,
    nextActions: [],
    hasPersistedNextActionsUnit: false,
    ...facts,
  };
}

/**
 * Here `seconds` moves the start and not the end: with 188, the turn has been running for 3
 * minutes and 8 seconds when the module loads. The caller's `facts` still come last.
 */
const running = (seconds: number, facts: Partial<AssistantTranscriptRow>) =>
  answer(seconds, {
    status: 'streaming',
    isStreaming: true,
    startedAt: NOW - seconds * 1000,
    completedAt: null,
    ...facts,
  });

/**
 * `order` must stay below `block_id`. Properties are evaluated from top to bottom, so `nextId()`
 * has already raised the count, and the block `sample-7` gets the order 7.
 */
const trace = (...groups: TraceGroup[]): TimelineBlock => ({
  block_id: nextId(),
  kind: 'assistant_trace',
  order: count,
  scope: 'intermediate',
  status: 'completed',
  groups,
});

/**
 * This one object is shared by the traces that show a search, along with its tool call id.
 * Changing it in place would change them all.
 */
const search: TraceGroup = {
  tool_calls: [
    {
      tool_call_id: nextId(),
      tool_name: 'search_files',
      status: 'completed',
      display_verb: 'Searched',
      display_target: '‘fsync’ in src',
      activity_label: 'Looking for what waits',
    },
  ],
};

/** Creates the timeline blocks and the answer text of a turn that searched files and then gave this answer. */
function createAnswerBlocks(text: string): Partial<AssistantTranscriptRow> {
  // The scope `final` sets the answer apart from the trace, whose scope is `intermediate`.
  const block: TimelineBlock = {
    block_id: nextId(),
    kind: 'markdown',
    order: count,
    scope: 'final',
    status: 'completed',
    data: { content: text },
  };
  // `blockId` ties the answer text to the markdown block, and the same text stands in both. The
  // row's `content` isn't set here and keeps the empty default of `answer`.
  return {
    timelineBlocks: [trace(search), block],
    answerText: {
      text,
      blocks: [{ blockId: block.block_id, sourceKind: 'assistant_markdown', text }],
    },
  };
}

/**
 * A notice has no turn or time. What it says is in `facts`, and `content` stays empty.
 */
const notice = (facts: NoticeTranscriptRow['notice']): NoticeTranscriptRow => ({
  type: 'notice',
  rowId: nextId(),
  content: '',
  notice: facts,
});

/**
 * `trace()` without groups gives a timeline block in which no tool has run, and the spread then
 * marks it as failed. Unlike in `answer`, `facts` adds to the error and not to the row. To change
 * the row, spread the result again, as the sample of the usage limit does to add `content`.
 */
const failed = (
  seconds: number,
  code: string,
  message: string,
  facts: Partial<NonNullable<AssistantTranscriptRow['assistantError']>> = {},
) =>
  answer(seconds, {
    status: 'failed',
    timelineBlocks: [{ ...trace(), status: 'failed' }],
    assistantError: { code, message, ...facts },
  });

/**
 * The id is derived from the name, so `save.log` becomes `att_save.log`. Two files of the same
 * name would share an id, and `resolveAttachment` would find the first.
 */
const file = (
  filename: string,
  mime_type: string,
  facts: Partial<AttachmentRecord> = {},
): AttachmentRecord => ({
  attachment_id: `att_${filename}`,
  filename,
  size: 219_000,
  mime_type,
  status: 'ready',
  ...facts,
});
/**
 * One file for each outcome: ready, failed and partly read.
 */
const files = [
  file('save.log', 'text/plain'),
  file('notes.pages', '', { status: 'failed', error: 'Unsupported file type .pages' }),
  file('plan.pdf', 'application/pdf', { status: 'partial', error: 'Page 3 could not be read.' }),
];

/**
 * Expects an id and not a filename. `att_picture`, which the first prompt refers to, is in no
 * record and therefore comes back as unavailable, with the reference as its name.
 */
export function resolveAttachment(reference: string): AttachmentResolution {
  const attachment = files.find(({ attachment_id }) => attachment_id === reference);
  return attachment
    ? { status: 'resolved', attachment, displayName: attachment.filename }
    : { status: 'unavailable', displayName: reference, reason: 'missing' };
}

/**
 * The provider and id match the `autoModelSelection` of an answer below. Change them together, so
 * that the selection still has an entry here.
 */
export const modelCatalog: CatalogModel[] = [
  {
    model_selection: { provider: 'anthropic', model_id: 'claude-opus-5-5' },
    model_id: 'claude-opus-5-5',
    label: 'Claude Opus 5.5',
    provider: 'anthropic',
  },
];

/**
 * `originalCharCount` is the length of `text`, 17 characters, which agrees with `truncated:
 * false`.
 */
const quote: ContextPill = {
  kind: 'selected_text',
  id: 'quote',
  createdAt: NOW,
  text: 'written every 2 s',
  preview: 'written every 2 s',
  comment: 'Why not at once?',
  sourceMessageId: 'm',
  sourceBlockId: 'b',
  sourceKind: 'assistant_markdown',
  originalCharCount: 17,
  truncated: false,
};
/**
 * Ends at 100 across and 50 down, well within the viewport of 800 by 600. Both rectangles of the
 * annotation use this object.
 */
const place = { x: 20, y: 20, width: 80, height: 30 };
/**
 * The screenshot has the id that the first prompt also lists among its attachments, so both places
 * have to name the same one.
 */
const mark: ContextPill = {
  kind: 'browser_annotation',
  id: 'mark',
  createdAt: NOW,
  comment: 'Stays grey',
  annotationId: 'mark',
  source: { workspaceId: 'w', tabId: 't', documentId: 'd' },
  page: { url: 'http://localhost:3000/', title: 'Notes', viewport: { width: 800, height: 600 } },
  target: { kind: 'region', id: 'r', rect: place, documentRect: place },
  screenshotAttachmentId: 'att_picture',
};

/**
 * The repeated sentence adds 720 characters in one paragraph, which makes this by far the longest
 * prompt here.
 */
const longPrompt = `The Save button stays grey for about a second after I stop typing. Two things:

- find out what it waits for,
- tell me if the note is already safe by then.

The log of one such second is attached. It begins where I lift my hands, and ends when the button ${'comes back, with all that happens in between, line by line. '.repeat(12)}`;

/**
 * The keys become section names, and the lists are in reading order. Failures come in two forms:
 * `failed` fills `assistantError`, while the first and last answer under 'Errors' carry the
 * message in `content` alone. `resetAt` is in seconds, unlike the other times, which are in
 * milliseconds: `NOW / 1000 + 7200` is two hours after loading.
 */
export const transcripts: Readonly<Record<string, TranscriptRow[]>> = {
  Prompts: [
    prompt(longPrompt, {
      attachmentFilenames: ['att_picture', ...files.map(({ attachment_id }) => attachment_id)],
      contextPills: [quote, mark],
    }),
    answer(
      38,
      createAnswerBlocks(
        'It waits for the disk, and yes: the note is safe 40 ms after the last key.',
      ),
    ),
    prompt('Then let the button say so at once, and keep the delay for the server only.'),
    notice({ kind: 'context-compacted' }),
    prompt('Does this also hold on a network drive? Mine takes its time.', {
      authorId: 'collaborator',
    }),
    answer(24, { status: 'interrupted', timelineBlocks: [trace(search)] }),
    notice({ kind: 'model-change', label: 'Claude Sonnet 5.5', provider: 'anthropic' }),
    prompt('Measure it before you change anything.'),
    answer(12, { status: 'canceled', timelineBlocks: [trace(search)] }),
  ],
  Answers: [
    prompt('How does a draft travel now, and what do I have to know as its caller?'),
    answer(72, {
      ...createAnswerBlocks(answers['An answer'] ?? ''),
      autoModelSelection: { provider: 'anthropic', model_id: 'claude-opus-5-5', effort: 'high' },
    }),
    prompt('And as a picture?'),
    answer(9, { content: answers['A diagram'] }),
    prompt('What if the disk is full?'),
    answer(4, {
      content:
        'Then the queue stops and says so, and every draft stays in the editor until there is room for it again.',
    }),
  ],
  'Handed over': [
    prompt('Write that down for the others.'),
    answer(271, {
      ...createAnswerBlocks('Done. It says how a draft travels.'),
      artifactMetadata: {
        path: 'docs/how-drafts-travel.md',
        artifactType: 'document',
        title: 'How drafts travel',
        titlePrefix: '',
      },
    }),
  ],
  'At work': [
    prompt('Keep them over a restart, then, and add a test that would have caught it.'),
    running(188, { timelineBlocks: [trace(search)] }),
  ],
  'Just begun': [prompt('Go on.'), running(2, {})],
  Errors: [
    prompt('Compare this with how Gemini would do it.'),
    answer(1, {
      status: 'failed',
      content: 'Sorry, I encountered an error: Missing Gemini API key.',
      timelineBlocks: [{ ...trace(), status: 'failed' }],
    }),
    prompt('Then do the same for attachments.'),
    {
      ...failed(160, 'chatgpt_usage_limit_reached', 'The ChatGPT plan has reached its limit.', {
        suggestedAction: 'retry',
        resetAt: Math.round(NOW / 1000) + 7200,
      }),
      content: 'Attachments wait in the same queue. I moved them to the store, and',
    },
    prompt('Send it from the other computer.'),
    failed(
      1,
      'conversation_active_in_cloud',
      'This chat now runs in the cloud. Review your prompt before sending again.',
      { retryable: false },
    ),
    prompt('Write the whole manual.'),
    failed(
      90,
      'provider_answer_cut',
      'The answer is incomplete, because it reached the length limit of Anthropic. Send “Continue” to get the rest.',
      { retryable: false },
    ),
    prompt('Read the plan.'),
    failed(
      2,
      'provider_refused',
      'OpenAI refused the request. OpenAI says: “Invalid value: tool.” Change your prompt, or choose another model.',
      { retryable: false },
    ),
    prompt('And now the tests.'),
    failed(
      44,
      'provider_stream_failed',
      'The connection to Anthropic was interrupted. The work so far is kept. Send “Continue”, or try again.',
      { retryable: true, suggestedAction: 'retry' },
    ),
    prompt('Go on, please.'),
    answer(31, {
      status: 'failed',
      content: [
        'Sorry, I encountered an error: Claude: APIConnectionError: Connection error.',
        'Traceback (most recent call last):',
        '  File "runtime/turn.py", line 214, in send',
        '    answer = await client.messages.create(**request)',
      ].join('\n'),
    }),
  ],
};

/**
 * Created once, so that its row keeps its id while the answer grows. The answer is built anew for
 * each length and would get a new id every time; the fixed `rowId` after the spread prevents that,
 * as React would otherwise mount the row again at each step.
 */
const growingPrompt = prompt('Write it all down.');

/** Creates the rows of a chat whose answer is still growing. */
export const createStreamingAnswerRows = (text: string, isDone: boolean): TranscriptRow[] => [
  growingPrompt,
  {
    ...(isDone ? answer(60, createAnswerBlocks(text)) : running(60, createAnswerBlocks(text))),
    rowId: 'growing-answer',
  },
];
