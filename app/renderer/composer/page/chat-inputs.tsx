/*
 * Builds sample chat inputs from named sets of props. Each set is spread over the defaults in
 * Sample, which holds the draft, attachments, permission mode and model in its own state, so that
 * a sample reacts to edits. Actions are noted as strings in one shared array instead of going to a
 * server. The order of the props matters: a set can replace those before the spread, but not those
 * after it.
 */
import { useState } from 'react';
import type { PermissionMode } from '../../../shared/permission-mode';
import type { ComposerAttachment } from '../../attachments/composer-attachment';
import type { ContextPill } from '../../conversation/pills/context-pill';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { ChatInput } from '../chat-input';
import type { ChatInputProps } from '../chat-input-props';
import { OPUS, PROVIDERS, usage } from './model-controls';

/**
 * Lists the user's actions in the sample composers, such as sending a prompt. Tests and developers can read this list
 * as `window.handed`.
 */
const handed: string[] = [];
// Exposes the array itself and not a copy, so entries that are pushed later show up too.
Object.assign(window, { handed });
/**
 * The kind is fixed first, so note('send')('hello') adds "send hello". The void drops the new
 * array length that push returns.
 */
const note = (kind: string) => (text: string) => void handed.push(`${kind} ${text}`);

/**
 * 63 characters repeated 320 times make a prompt of 20,160 characters.
 */
const LONG_PROMPT = 'Keep `Map<T>` in _this_ queue, and see [notes](docs/notes.md). '.repeat(320);
const WRITTEN = `Compare **both** stores with <https://example.com/a/report> and [the notes](docs/notes.md):

1. \`DraftQueue\` first
2. then its tests

\`\`\`
npm test -- draft-queue
\`\`\`

> It loses what was not sent.`;

/**
 * The extra facts come last and can replace any default, such as the ready status. The name
 * doubles as the _localId by which an attachment is removed, so names must differ within a sample.
 */
const file = (name: string, more: Partial<ComposerAttachment> = {}): ComposerAttachment => ({
  _localId: name,
  filename: name,
  size: 21_900,
  mime_type: 'text/plain',
  status: 'ready',
  attachment_id: `att_${name}`,
  uploaded_at: '',
  ...more,
});

/**
 * The character count is the length of the whole text, 35, in keeping with truncated being false.
 */
const quote: ContextPill = {
  id: 'quote',
  kind: 'selected_text',
  createdAt: 0,
  text: 'The queue needs a store of its own.',
  preview: 'The queue needs a store of its own.',
  comment: 'Which one?',
  sourceMessageId: 'm',
  sourceBlockId: 'b',
  sourceKind: 'assistant_markdown',
  originalCharCount: 35,
  truncated: false,
};

/**
 * Each key becomes the name of a sample. An empty set leaves the defaults of Sample as they are.
 */
const states = {
  Empty: {},
  Written: { initialDraft: WRITTEN },
  Long: { initialDraft: LONG_PROMPT },
  Files: {
    attachments: [
      file('notes.md'),
      file('Pasted text.txt', { _file: new File(['Long ago'], 'a.txt'), _source: 'pasted-text' }),
    ],
  },
  Quoting: { contextPills: [quote], showStopButton: true },
  Uploading: {
    initialDraft: 'Have a look',
    attachments: [
      file('films.zip', { status: 'uploading' }),
      file('save.log', { status: 'error', error: 'The connection was lost.' }),
    ],
  },
  Running: {
    showStopButton: true,
    isThinking: true,
    isSteerReady: true,
    onSteer: async (text) => note('steer')(text),
    onRecallQueuedMessage: async () => 'Taken back',
  },
  Stopping: { showStopButton: true, isStopping: true },
  Blocked: {
    initialDraft: 'Not yet',
    sendFacts: { isModelUnavailable: true },
  },
  Locked: { sendFacts: { isQuestionOpen: true } },
  Refused: {
    // Replaces the default onSubmit, so a prompt sent here is rejected and not noted.
    onSubmit: async () => {
      throw new Error('refused');
    },
  },
  Compact: { compact: true },
} satisfies Record<string, Partial<ChatInputProps>>;

function Sample(props: Partial<ChatInputProps>) {
  // The props give only the first value. The state is passed after the spread, so the sample's own
  // initialDraft can't override what the user has typed since.
  const [draft, setDraft] = useState(props.initialDraft ?? '');
  // Stays undefined for a sample without attachments, hence the optional chaining on removal.
  const [attachments, setAttachments] = useState(props.attachments);
  const [mode, setMode] = useState<PermissionMode>('ask_first');
  const [selection, setSelection] = useState<ModelSelection>(OPUS.model_selection);
  return (
    <ChatInput
      sessionId="session"
      onSubmit={async (text) => note('send')(text)}
      onCancel={() => note('stop')('')}
      onFilesSelected={(files) => {
        // Notes the names only; the files aren't added to the attachments.
        for (const { name } of files) note('file')(name);
        return true;
      }}
      onPermissionModeChange={setMode}
      permissionMode={mode}
      availableProviders={PROVIDERS}
      modelSelection={selection}
      onModelChange={setSelection}
      contextUsage={usage(76_000)}
      footer="Running on this device"
      {...props}
      attachments={attachments}
      onRemoveAttachment={(reference) =>
        setAttachments((held) => held?.filter(({ _localId }) => _localId !== reference))
      }
      initialDraft={draft}
      onDraftChange={setDraft}
    />
  );
}

/** Sample composers, one for each state. */
export const chatInputs = Object.fromEntries(
  Object.entries<Partial<ChatInputProps>>(states).map(([name, props]) => [
    name,
    () => <Sample {...props} />,
  ]),
);
