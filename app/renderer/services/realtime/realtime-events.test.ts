/*
 * Checks, with tables of inputs and expected results, how unchecked realtime data and backend
 * states become events, decisions and error messages. The functions get plain objects directly, so
 * no connection is opened. Many rows spread a valid base object and then override a field, so the
 * order within the literal decides which value counts.
 */
import { describe, expect, it } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { isActorProjectionFrame } from './actor-projection-frame';
import { parseCommandChangeEvent } from './conversation-events';
import { promptSubmissionError } from './prompt-submission-error';
import { canRuntimeAcceptRequests } from './runtime-admission';
import { parseUserChannelEvent } from './user-channel-events';

describe('parseUserChannelEvent', () => {
  // Lacks `task_version`, without which the parser returns null, so a row has to add it to be
  // valid.
  const task = { type: 'tasks_changed', project_id: 'p', task_id: 't', activity_type: 'moved' };
  // Lacks `phase` and `actor_revision`, which are both required. The phase is checked but not
  // passed on, so 'dancing' rejects an event whose other fields are fine.
  const activity = { type: 'conversation.activity_changed', conversation_id: 'c', running: true };

  // A required field of the wrong type rejects the event, while an optional one becomes null:
  // `task_version: '2'` gives null, but `status: 7` gives an event with `status: null`. If a
  // chat's update has no status, `isArchived` is null and not false, because the event then says
  // nothing about archiving.
  it.each([
    [
      { ...task, task_version: 2, status: 7 },
      [
        'tasksChanged',
        { projectId: 'p', taskId: 't', taskVersion: 2, status: null, activityType: 'moved' },
      ],
    ],
    [{ ...task, task_version: '2' }, null],
    [
      { type: 'pull_request.commented', project_id: 'p', number: 7 },
      ['pullRequestCommented', { projectId: 'p', number: 7 }],
    ],
    [{ type: 'pull_request.commented', project_id: 'p', number: '7' }, null],
    [
      { type: 'project.access_changed', project_id: 'p', action: 'granted' },
      ['projectAccessChanged', { projectId: 'p', action: 'granted' }],
    ],
    [{ type: 'project.access_changed', project_id: 'p', action: 'updated' }, null],
    [
      { type: 'conversation.updated', conversation_id: 'c', status: 'archived' },
      ['conversationUpdated', { conversationId: 'c', title: null, isArchived: true }],
    ],
    [
      { type: 'conversation.updated', conversation_id: 'c', title: 'New' },
      ['conversationUpdated', { conversationId: 'c', title: 'New', isArchived: null }],
    ],
    [
      { ...activity, phase: 'running', actor_revision: 3 },
      ['conversationActivityChanged', { conversationId: 'c', running: true, actorRevision: 3 }],
    ],
    [{ ...activity, phase: 'dancing', actor_revision: 3 }, null],
    [{ ...activity, phase: 'running', actor_revision: '3' }, null],
    [
      {
        type: 'conversation.access_changed',
        conversation_id: 'c',
        project_id: 'p',
        action: 'revoked',
        access_role: 'host',
      },
      [
        'conversationAccessChanged',
        { conversationId: 'c', projectId: 'p', action: 'revoked', accessRole: 'host' },
      ],
    ],
    [{ type: 'something.new', conversation_id: 'c' }, null],
    ['text', null],
  ])('reads a valid event, and returns null for any other: %j', (data, event) => {
    expect(parseUserChannelEvent(data)).toEqual(event);
  });
});

// One item that isn't text drops the whole list: `['a', 1]` yields no `commandIds` rather than
// `['a']`. Only an invalid revision makes the result null.
it.each([
  [
    { revision: 4, prev_revision: 3, command_ids: ['a'] },
    { revision: 4, prevRevision: 3, commandIds: ['a'] },
  ],
  [{ revision: 4, prev_revision: '3', command_ids: [] }, { revision: 4 }],
  [{ revision: 4, command_ids: ['a', 1] }, { revision: 4 }],
  [{ revision: '4' }, null],
])(
  'parseCommandChangeEvent leaves out invalid fields, and returns null if the revision is missing: %j',
  (fields, signal) => {
    const event = { type: 'conversation.actor_projection_revision', ...fields };
    // A null `signal` stays null through `&&`; otherwise the fields that the valid rows share are
    // added. `toEqual` treats a key with the value undefined like a missing key, so the rows don't
    // distinguish the two.
    const expected = signal && { conversationId: 'c', reason: 'revision_observed', ...signal };
    expect(parseCommandChangeEvent('c', event)).toEqual(expected);
  },
);

describe('isActorProjectionFrame', () => {
  // The IDs in these objects have to agree: the chat 'c' recurs in the command, snapshot, control
  // data and frame, and the message 'a' in the entry and its snapshot. Changing one of them in a
  // single place can make the frame invalid.
  const command = {
    command_id: 'm',
    conversation_id: 'c',
    kind: 'send',
    author_id: 'ada',
    content: 'Hello',
    metadata: {},
  };
  const snapshot = {
    conversation_id: 'c',
    command_id: 'm',
    execution_sequence: 1,
    user_message_id: 'u',
    assistant_message_id: 'a',
    units: [],
    actor_cursor: { incarnation: 1, revision: 2 },
  };
  // `execution_sequence` is null here but 1 in the snapshot, and the complete frame is still
  // accepted, so the two needn't match.
  const entry = {
    command,
    actor_sequence: 1,
    execution_sequence: null,
    user_message_id: 'u',
    assistant_message_id: 'a',
    interrupt_reserved: false,
    snapshot,
  };
  const control = {
    protocol_version: 1,
    conversation_id: 'c',
    revision: 2,
    phase: 'running',
    pending_command_ids: [],
  };
  const frame = {
    protocol_version: 1,
    conversation_id: 'c',
    kind: 'frame',
    has_more: false,
    commands: [entry],
    control,
  };
  // Removes the key itself, which an override can't do. A null snapshot stands for a command
  // without output and is accepted, but a missing key is rejected.
  const { snapshot: _snapshot, ...entryWithout } = entry;

  // A rejected row departs from the accepted `frame` in one place, so a failure points to one
  // check. The first row also shows that `prev_revision` is optional.
  it.each<[string, object, boolean]>([
    ['accepts a complete frame', frame, true],
    [
      'accepts a command without output',
      { ...frame, commands: [{ ...entry, snapshot: null }] },
      true,
    ],
    [
      'rejects a command without the field for output',
      { ...frame, commands: [entryWithout] },
      false,
    ],
    ['accepts a previous revision', { ...frame, prev_revision: 1 }, true],
    ['rejects a previous revision that is no number', { ...frame, prev_revision: '1' }, false],
    ['rejects another kind of projection', { ...frame, kind: 'checkpoint' }, false],
    ['rejects a newer protocol version', { ...frame, protocol_version: 2 }, false],
    [
      'rejects the control data of another chat',
      { ...frame, control: { ...control, conversation_id: 'd' } },
      false,
    ],
    [
      'rejects a command of another chat',
      { ...frame, commands: [{ ...entry, command: { ...command, conversation_id: 'd' } }] },
      false,
    ],
    [
      'rejects the output of another turn',
      { ...frame, commands: [{ ...entry, snapshot: { ...snapshot, assistant_message_id: 'b' } }] },
      false,
    ],
    [
      'rejects output without a revision',
      { ...frame, commands: [{ ...entry, snapshot: { ...snapshot, actor_cursor: {} } }] },
      false,
    ],
  ])('%s', (_case, value, isValid) => {
    expect(isActorProjectionFrame(value)).toBe(isValid);
  });
});

const READY = READY_BACKEND;
const RECONNECTING = { ...READY, runtimeConnected: false };
// Readiness is checked first, so no option helps while the sidecar is starting or the status is
// null. Without a connection, `allowLocalCancellation` suffices by itself, but
// `allowSubmissionRecovery` also needs `runtimePromptSubmissionAvailable`. The fourth row is
// admitted only because `READY_BACKEND` sets that flag.
it.each([
  [READY, {}, true],
  [{ ...READY, sidecarStatus: 'starting' as const }, { allowLocalCancellation: true }, false],
  [RECONNECTING, {}, false],
  [RECONNECTING, { allowSubmissionRecovery: true }, true],
  [
    { ...RECONNECTING, runtimePromptSubmissionAvailable: false },
    { allowLocalCancellation: true },
    true,
  ],
  [null, { allowLocalCancellation: true }, false],
])(
  'canRuntimeAcceptRequests, for the status %j and the options %j, returns %s',
  (status, options, isAdmitted) => {
    expect(canRuntimeAcceptRequests(status, options)).toBe(isAdmitted);
  },
);

// `toMatchObject` compares just the listed properties, so the second row leaves the message open.
// That row shows the defaults for a refusal without a code, and the last one the general message
// for an unknown classification.
it.each([
  [
    { admissionRejected: true, code: 'runtime_session_changed', retryable: false },
    {
      name: 'RuntimeAdmissionError',
      classification: 'terminal_actionable',
      message: 'The session changed. Review your prompt before sending it again.',
    },
  ],
  [
    { admissionRejected: true },
    { code: 'runtime_unavailable', retryable: true, classification: 'transient_retryable' },
  ],
  [
    { classification: 'submission_ambiguous', code: 'lost', retryable: true },
    { message: 'The prompt submission outcome is not yet known.', code: 'lost', retryable: true },
  ],
  [{ classification: 'unheard of' }, { message: 'The prompt could not be sent.' }],
])('the user gets the right error message for the refused prompt %j', (result, error) => {
  expect(promptSubmissionError(result)).toMatchObject(error);
});
