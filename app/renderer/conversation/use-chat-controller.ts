/*
 * Wires the hooks that send, stop, steer, queue and answer into the single controller of a chat
 * page. The stop controller comes first, because prompts and queued messages are sent through its
 * `sendMessage`, and its pending stop decides whether the actor counts as stopping. That flag in
 * turn decides whether a message may steer the active turn. Resuming after an environment request
 * and the setup kickoff come last, since both use functions of the prompt submission. The state
 * itself lives in the thread and in these hooks, and only the flags are computed here.
 */
import { useQueryClient } from '@tanstack/react-query';
import type { ChatController } from './chat-controller';
import { usePermissionChoice } from './permissions/use-permission-choice';
import { usePermissionPrompt } from './permissions/use-permission-prompt';
import { readCachedConversation } from './records/conversation-metadata';
import { getPendingPrompts } from './sending/account-prompts';
import type { SendingPage } from './sending/sending-page';
import type { SubmissionInputs } from './sending/submission-inputs';
import { useEnvRequestResumption } from './sending/use-env-request-resumption';
import { usePrepareConversation } from './sending/use-prepare-conversation';
import { usePromptSubmission } from './sending/use-prompt-submission';
import {
  type QueuedMessageInputs,
  useQueuedMessageActions,
} from './sending/use-queued-message-actions';
import { useSendStopController } from './sending/use-send-stop-controller';
import { type SetupKickoffInputs, useSetupKickoff } from './sending/use-setup-kickoff';
import { useSteeringEnabledTelemetry } from './sending/use-steering-enabled-telemetry';
import type { ChatThread } from './thread/chat-thread';
import type { ChatConnection } from './thread/use-chat-web-socket';
import type { OpenConversation } from './use-open-conversation';

interface ChatControllerInputs extends SetupKickoffInputs {
  accountId: string;
  /** Identifies the page. */
  chatSessionKey: string;
  /** The ID of the conversation in the page's URL, or null for a new chat. */
  conversationId: string | null;
  /** The session ID of the agent runtime. */
  sessionId: string | null;
  open: OpenConversation;
  connection: ChatConnection;
  ensureConversation: SendingPage['ensureConversation'];
  thread: ChatThread;
  arePreferencesResolved: boolean;
  submission: SubmissionInputs;
  showError: SendingPage['showError'];
  withdrawError: QueuedMessageInputs['withdrawError'];
  showPreparing: SendingPage['showPreparing'];
}

/** Combines all functions that act on the conversation of a chat page. */
export function useChatController(inputs: ChatControllerInputs): ChatController {
  const { accountId, conversationId, thread, submission, sessionId } = inputs;
  const { connection, ensureConversation, showError } = inputs;
  const { shownConversationId, presence } = inputs.open;
  const { conversation, setConversation, actorControl, stoppableCommandId, threadStore } = thread;
  const client = useQueryClient();

  const sendStop = useSendStopController({
    accountId,
    arePreferencesResolved: inputs.arePreferencesResolved,
    conversation,
    // Looks in the query cache at the time of the call, so it can find conversations other than
    // the one in `thread`.
    heldConversation: (id) => readCachedConversation(client, id),
    setConversation,
    presence,
    shownConversationId,
    sessionId,
    stoppableCommandId,
    actorControl,
    onLocalCommand: thread.onLocalCommand,
    sendHostMessage: connection.sendMessage,
    cancelHostGeneration: connection.cancelGeneration,
  });
  usePrepareConversation(conversation, accountId);

  // Either the actor reports the phase 'stopping', or this page has asked to stop this very
  // command. With 'a' stoppable in the phase 'running', a requested stop of 'a' gives true, but
  // one of 'b' gives false. If no command can be stopped, the result is false in every phase.
  const isActorStopping =
    stoppableCommandId !== null &&
    (actorControl?.phase === 'stopping' || stoppableCommandId === sendStop.stoppingCommandId);
  // Steering needs a running turn with an active command, no interrupt already reserved and no
  // stop under way. A phase of 'blocked' therefore rules it out, although the thread still counts
  // that turn as open.
  const isActiveTurnReadyToSteer =
    actorControl?.phase === 'running' &&
    Boolean(actorControl.active_command_id) &&
    !actorControl.reserved_interrupt_command_id &&
    !isActorStopping;
  useSteeringEnabledTelemetry(conversationId, actorControl, isActiveTurnReadyToSteer, sendStop);

  // A new chat has no conversation ID, so its permission prompts are kept under the page's key.
  const question = usePermissionPrompt(conversationId ?? inputs.chatSessionKey);
  const permission = usePermissionChoice({ ...question, conversationId, onError: showError });

  // Sends and cancels through `sendStop`, not directly through the connection, so that its state
  // covers these prompts too.
  const operations = usePromptSubmission({
    accountId,
    conversationId,
    shownConversationId,
    thread: threadStore,
    prompts: getPendingPrompts(thread.bootstrapCache),
    inputs: submission,
    presence,
    ensureConversation,
    sendMessage: sendStop.sendMessage,
    stoppableCommandId,
    cancelGeneration: sendStop.cancelGeneration,
    showError,
    showPreparing: inputs.showPreparing,
  });
  // Receives the steering flag computed above, and shares `sendMessage` with the prompt
  // submission, so queued and new messages take the same way out.
  const queued = useQueuedMessageActions({
    accountId,
    thread: threadStore,
    isActiveTurnReadyToSteer,
    modelSelection: submission.model.selection,
    sendMessage: sendStop.sendMessage,
    showError,
    withdrawError: inputs.withdrawError,
    cancelAnnotations: submission.cancelAnnotations,
  });
  // Being connected isn't enough to resume: `setupKickoffReady` must be set too, and while it is
  // missing or false the transport counts as unavailable.
  const pendingEnvRequest = useEnvRequestResumption({
    conversationId,
    transportAvailable:
      connection.connectionStatus === 'connected' &&
      connection.hasConnectedOnce &&
      Boolean(inputs.setupKickoffReady),
    sendResumptionMessage: operations.sendEnvResumptionMessage,
    showError,
  });
  // Gets `activateConversation`, which subscribes to a new conversation before the page shows it,
  // so that early events of its first answer aren't missed.
  useSetupKickoff(
    inputs,
    conversationId,
    connection.activateConversation,
    operations.sendHeldPrompt,
  );

  // Where spread objects share a key, the later one wins, so the order of these entries matters
  // when a hook gains a new field.
  return {
    connectionStatus: connection.connectionStatus,
    hasConnectedOnce: connection.hasConnectedOnce,
    ...operations,
    ...queued,
    isActorStopping,
    isActiveTurnReadyToSteer,
    pendingEnvRequest,
    pendingPermissionPrompt: question.pendingPermissionPrompt,
    isPermissionAnswered: question.isPermissionAnswered,
    ...permission,
  };
}
