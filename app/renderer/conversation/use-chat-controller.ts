import { useQueryClient } from '@tanstack/react-query';
import { type RefObject, useCallback } from 'react';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { authSession } from '../services/session/auth-session';
import type { ChatController } from './chat-controller';
import { usePermissionChoice } from './permissions/use-permission-choice';
import { usePermissionPrompt } from './permissions/use-permission-prompt';
import { readCachedConversation } from './records/conversation-metadata';
import type { TranscriptRow } from './rows/transcript-row';
import { pendingPromptsOf } from './sending/account-prompts';
import type { Presence } from './sending/pending-prompts';
import type { SubmissionInputs } from './sending/submission-inputs';
import { useEnvRequestResumption } from './sending/use-env-request-resumption';
import { usePrepareConversation } from './sending/use-prepare-conversation';
import { usePromptSubmission } from './sending/use-prompt-submission';
import { useQueuedMessageActions } from './sending/use-queued-message-actions';
import { useSendStopController } from './sending/use-send-stop-controller';
import { type SetupKickoffInputs, useSetupKickoff } from './sending/use-setup-kickoff';
import { useSteeringEnabledTelemetry } from './sending/use-steering-enabled-telemetry';
import type { ChatThread } from './thread/chat-thread';
import type { ConversationHandlers } from './thread/conversation-events-binding';
import { useChatWebSocket } from './thread/use-chat-web-socket';

interface ChatControllerInputs extends SetupKickoffInputs {
  accountId: string;
  /** Names the page. */
  chatSessionKey: string;
  /** Of the page's address; null for a new chat. */
  conversationId: string | null;
  projectId: string | null;
  /** Of the agent runtime. */
  sessionId: string | null;
  /** The conversation on screen, which the address may not name yet. */
  activeConversationIdRef: RefObject<string | null>;
  /** The one that this page made. */
  locallyCreatedConversationIdRef: RefObject<string | null>;
  thread: ChatThread;
  arePreferencesResolved: boolean;
  submission: SubmissionInputs;
  setUIState(change: { error?: string | null; preparingMessages?: TranscriptRow[] }): void;
  onContextUsage: ConversationHandlers['onContextUsage'];
  onDocumentEvent: ConversationHandlers['onDocumentEvent'];
  /** It was made, or has got its workspace. */
  onConversationCreated(conversation: Conversation): void;
}

/** What the thread does with the news of its conversation. */
const newsHandlers = ({
  thread,
  onContextUsage,
  onDocumentEvent,
}: ChatControllerInputs): ConversationHandlers => ({
  onAnswerDelta: thread.onAnswerDelta,
  onAnswerReplace: thread.onAnswerReplace,
  onAnswerReset: thread.onAnswerReset,
  onActorProjection: thread.receiveLiveProjection,
  onActorProjectionSignal: thread.requestProjectionSync,
  onConversationUpdated({ title }) {
    if (typeof title === 'string') thread.setConversation((held) => held && { ...held, title });
  },
  onDocumentEvent,
  onContextUsage,
  onError: (error) => console.error('[Chat] Realtime transport error:', error),
});

/** Puts together all that acts on the conversation of a chat page. */
export function useChatController(inputs: ChatControllerInputs): ChatController {
  const { accountId, conversationId, thread, submission, setUIState, sessionId } = inputs;
  const { activeConversationIdRef, locallyCreatedConversationIdRef } = inputs;
  const { conversation, setConversation, actorControl, stoppableCommandId, threadStore } = thread;
  const client = useQueryClient();

  const shownConversationId = () => activeConversationIdRef.current ?? conversationId;
  const presence = (id: string | null): Presence => {
    if (authSession.getState().user?.id !== accountId) return 'signed-out';
    return id === shownConversationId() ? 'here' : 'elsewhere';
  };
  const showError = useCallback((error: string | null) => setUIState({ error }), [setUIState]);

  const transport = useChatWebSocket({
    conversationId,
    sessionId,
    sessionKey: inputs.chatSessionKey,
    handlers: newsHandlers(inputs),
  });
  const sendStop = useSendStopController({
    accountId,
    arePreferencesResolved: inputs.arePreferencesResolved,
    conversation,
    heldConversation: (id) => readCachedConversation(client, id),
    setConversation,
    presence,
    shownConversationId,
    sessionId,
    stoppableCommandId,
    actorControl,
    onLocalCommand: thread.onLocalCommand,
    sendHostMessage: transport.sendMessage,
    cancelHostGeneration: transport.cancelGeneration,
  });
  usePrepareConversation(conversation, accountId);

  const isActorStopping =
    stoppableCommandId !== null &&
    (actorControl?.phase === 'stopping' || stoppableCommandId === sendStop.stoppingCommandId);
  const isActiveTurnReadyToSteer =
    actorControl?.phase === 'running' &&
    Boolean(actorControl.active_command_id) &&
    !actorControl.reserved_interrupt_command_id &&
    !isActorStopping;
  useSteeringEnabledTelemetry(conversationId, actorControl, isActiveTurnReadyToSteer, sendStop);

  const question = usePermissionPrompt(conversationId ?? inputs.chatSessionKey);
  const permission = usePermissionChoice({ ...question, conversationId, onError: showError });

  const operations = usePromptSubmission({
    accountId,
    projectId: inputs.projectId,
    conversationId,
    shownConversationId,
    createdConversationId: () => locallyCreatedConversationIdRef.current,
    heldConversation: (id) => readCachedConversation(client, id),
    thread: threadStore,
    prompts: pendingPromptsOf(thread.bootstrapCache),
    inputs: submission,
    presence,
    adopt({ id }) {
      locallyCreatedConversationIdRef.current = id;
      activeConversationIdRef.current = id;
    },
    activateConversation: transport.activateConversation,
    sendMessage: sendStop.sendMessage,
    stoppableCommandId,
    cancelGeneration: sendStop.cancelGeneration,
    setConversation,
    onConversationChanged: inputs.onConversationCreated,
    showError,
    showPreparing: (preparingMessages) => setUIState({ preparingMessages }),
  });
  const queued = useQueuedMessageActions({
    accountId,
    thread: threadStore,
    isActiveTurnReadyToSteer,
    modelSelection: submission.model.selection,
    sendMessage: sendStop.sendMessage,
    showError,
    cancelAnnotations: submission.cancelAnnotations,
  });
  const pendingEnvRequest = useEnvRequestResumption({
    conversationId,
    transportAvailable:
      transport.connectionStatus === 'connected' &&
      transport.hasConnectedOnce &&
      Boolean(inputs.setupKickoffReady),
    sendResumptionMessage: operations.sendEnvResumptionMessage,
    showError,
  });
  useSetupKickoff(
    inputs,
    conversationId,
    transport.activateConversation,
    operations.sendHeldPrompt,
  );

  return {
    connectionStatus: transport.connectionStatus,
    hasConnectedOnce: transport.hasConnectedOnce,
    ...operations,
    ...queued,
    isActorStopping,
    isActiveTurnReadyToSteer,
    pendingEnvRequest,
    pendingPermissionPrompt: question.pendingPermissionPrompt,
    ...permission,
  };
}
