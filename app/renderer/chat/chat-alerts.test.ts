/*
 * Checks which alerts `buildChatAlerts` derives from the state of a chat, in which order, and with
 * which text and actions. The tests spread a baseline without problems and override the sources
 * they need, so an alert in the result can be traced to those overrides.
 */
import { expect, it } from 'vitest';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { type AlertSources, buildChatAlerts } from './chat-alerts';

/**
 * `repeatOffer` and `removedPrompts` are optional and left out, which has to give the same result
 * as null.
 */
const NOTHING: AlertSources = {
  conversationError: null,
  onDismissConversationError: () => {},
  controlPhase: undefined,
  isArchived: false,
  runtimeStatus: null,
  stopProgress: null,
  gitNotice: null,
  worktreeRepair: null,
  modelChange: null,
  failedAttachments: [],
  partialAttachments: [],
  onRetryAttachment: () => {},
  codingAgentError: null,
};

/**
 * Without a second argument `_file` is undefined, which makes the upload impossible to retry.
 */
const file = (name: string, _file?: File) => ({
  attachment: { _localId: name, filename: name, _file } as ComposerAttachment,
  message: 'Lost.',
});

it('shows the alerts of a chat in a fixed order, and none if the chat has no problems', () => {
  expect(buildChatAlerts(NOTHING)).toEqual([]);
  const alerts = buildChatAlerts({
    ...NOTHING,
    conversationError: 'Away',
    controlPhase: 'blocked',
    runtimeStatus: { message: 'Starting', tone: 'info' },
    stopProgress: { id: 'stop-progress', message: 'Stopping', tone: 'info' },
    modelChange: { label: 'Own', provider: 'openai' },
    failedAttachments: [file('a.txt')],
    partialAttachments: [file('b.txt')],
    codingAgentError: 'No agent',
  });
  expect(alerts.map(({ id }) => id)).toEqual([
    'conversation-error',
    'lane-blocked',
    'runtime-status',
    'stop-progress',
    'model-change',
    'attachment-error',
    'attachment-warning',
    'coding-agent-error',
  ]);
});

it('tells the user how to run the queued prompts of an archived chat', () => {
  const alerts = buildChatAlerts({ ...NOTHING, controlPhase: 'blocked', isArchived: true });
  expect(alerts).toMatchObject([{ id: 'chat-archived', tone: 'info' }]);
});

it('shows only one alert if the cloud service is unavailable', () => {
  // The text contains 'Away.' from the conversation's error, and this overlap is what removes the
  // second alert.
  const runtimeStatus = { message: 'Away. Vostrel will keep trying.', tone: 'warning' } as const;
  const alerts = buildChatAlerts({ ...NOTHING, conversationError: 'Away.', runtimeStatus });
  expect(alerts.map(({ id }) => id)).toEqual(['runtime-status']);
});

it('offers to retry an upload only if the window still has the file', () => {
  const retried: string[] = [];
  const [alert] = buildChatAlerts({
    ...NOTHING,
    failedAttachments: [file('a.txt'), file('b.txt', new File([], 'b.txt'))],
    onRetryAttachment: (id) => retried.push(id),
  });
  // Both files are named in one message, although the retry below reaches just the one that still
  // has its `File`.
  expect(alert?.message).toBe('a.txt — Lost. b.txt — Lost.');
  alert?.action?.onClick();
  expect(retried).toEqual(['b.txt']);
});
