/*
 * Resends a command with many optional fields and checks that the cloud service receives them all
 * unchanged. The same test runs for two kinds of conversation access. The real sender and
 * `sendMessage` run against a stubbed cloud service and a fake bridge, both of which record the
 * posted body in one shared variable for the final assertion.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels, sidecarChannels } from '../../../shared/channels/backend';
import type {
  PromptSubmissionPayload,
  PromptSubmissionResult,
} from '../../../shared/prompt-submission';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { stubCloudService } from '../../services/cloud/service-fixture';
import { submitCommandToAgentRuntime } from '../../services/realtime/prompt-submission';
import { PromptSender } from './prompt-sender';
import { sendMessage } from './send-message';
import type { SendingPage } from './sending-page';

/**
 * The signature of the dynamically imported helper, repeated here because the import gives no
 * types of its own.
 */
type PostThroughRuntime = (
  payload: PromptSubmissionPayload,
  accountId: string,
) => Promise<{ result: PromptSubmissionResult; posted: unknown }>;

/** A command with all fields that a prompt can have. */
const COMMAND: ActorCommand = {
  command_id: 'm1',
  conversation_id: 'c1',
  kind: 'promote_interrupt',
  author_id: 'ada',
  content: 'Hello',
  created_at: '2026-01-01T00:00:00.000Z',
  expected_active_command_id: 'running',
  target_command_id: 'waiting',
  metadata: {
    model_selection: { provider: 'openai', model_id: 'some-model', effort: 'high' },
    attachment_filenames: ['file-1'],
    context_pills: [{ kind: 'selected_text', text: 'Quoted' }],
    default_coding_executor: 'codex',
    preparation_elapsed_ms: 12,
    routing_expected_funding_kind: 'wallet',
    routing_expected_credential_provider: 'openrouter',
    routing_classifier: 'small',
    routing_parent_decision_id: 'decision-1',
    retry_of_command_id: 'failed',
  },
};

const ACCEPTED = { command: { command_id: 'm1' }, actor_sequence: 1 };
/**
 * Written by the stubbed cloud service and by the `submitPrompt` answer, so that one assertion
 * covers both routes.
 */
let posted: unknown;

beforeEach(() => {
  const { bridge } = stubCloudService(({ body }) => {
    posted = body;
    return { stored: ACCEPTED };
  });
  bridge.answer(backendChannels.getStatus, () => READY_BACKEND);
  // Passes the payload through the main process code and records what that code posts, not the
  // payload that came over the bridge. A field lost on the way would therefore fail the test.
  bridge.answer(sidecarChannels.submitPrompt, async (payload) => {
    // Import dynamically, so that the window's type check doesn't include this file of the main process.
    const { submitPromptThroughRuntime } = await vi.importActual<{
      submitPromptThroughRuntime: PostThroughRuntime;
    }>('../../../main/backend/prompts/prompt-submission-fixture');
    const answer = await submitPromptThroughRuntime(payload, 'ada');
    posted = answer.posted;
    return answer.result;
  });
});
afterEach(() => vi.unstubAllGlobals());

const hosted = (runtime_access: Conversation['runtime_access']): Conversation => ({
  id: 'c1',
  title: null,
  project_id: null,
  status: 'active',
  user_id: 'ada',
  runtime_access,
});

// The cases differ just in `runtime_access`: null for the first, a cloud placement that accepts
// prompts for the second.
it.each([
  ['the local agent runtime', hosted(null)],
  ['a host elsewhere', hosted({ placement: 'cloud', can_submit: true })],
])(
  'a prompt reaches the cloud service through %s with all of its fields',
  async (_, conversation) => {
    const context = {
      accountId: 'ada',
      arePreferencesResolved: true,
      // Returns the conversation of the current case, which is how the case reaches `sendMessage`.
      heldConversation: () => conversation,
      presence: () => 'here' as const,
      setConversation: () => {},
      onSending: () => {},
      sendHostMessage: (command: ActorCommand) => submitCommandToAgentRuntime(command, 'desk'),
    };
    // Has just the members that this path uses, hence the cast. `prompts.send` calls the given
    // `send` at once, so no queue or replay takes part. The page's model differs from that of the
    // command, so the assertion would also notice if the page's selection replaced it.
    const page = {
      thread: { readState: () => ({ control: null }) },
      prompts: { send: (_command: unknown, { send }: { send(): unknown }) => send() },
      presence: () => 'here',
      inputs: { model: { selection: () => ({ provider: 'other', model_id: 'other' }) } },
      showError: () => {},
      sendMessage: (command: ActorCommand) => sendMessage(() => context, command),
    } as unknown as SendingPage;
    await new PromptSender(() => page).resendCommand(COMMAND, { allowAutomaticReplay: false });
    // The elapsed time depends on the clock, so any number is accepted. The command itself must
    // match field by field.
    expect(posted).toEqual({
      command: COMMAND,
      effective_preparation_elapsed_ms: expect.any(Number),
    });
  },
);
