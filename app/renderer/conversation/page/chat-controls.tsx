/*
 * Renders the area below the transcript: the history search, alerts, queued messages with the
 * plan, and then either a pending permission prompt or the composer. It keeps no state of its own.
 * Everything comes from the chat session and the composer gate, and user actions go back to the
 * session's handlers. Failed submissions are written to the shared UI state and then passed on to
 * the composer as rejected promises.
 */
import type { Ref } from 'react';
import type { ChatInputProps } from '../../composer/chat-input-props';
import { SuggestedPrompts } from '../../composer/landing/suggested-prompts';
import { ComposerTray } from '../../composer/trays/composer-tray';
import { isSubagentConversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import { SearchHistoryBar } from '../../transcript/scrolling/search-history-bar';
import { PermissionPromptCard } from '../permissions/permission-prompt-card';
import { TurnPreparationCancelledError } from '../sending/submission-error';
import { ChatAlertList } from './chat-alert-list';
import { buildChatAlerts } from './chat-alerts';
import { PlainComposer } from './plain-composer';
import type { ChatSession } from './use-chat-session';
import type { useComposerGate } from './use-composer-gate';

/**
 * The page spreads the whole result of `useComposerGate` into these props, so a field added to
 * that hook arrives here without further wiring.
 */
interface ChatControlsProps extends ReturnType<typeof useComposerGate> {
  ref: Ref<HTMLDivElement>;
  session: ChatSession;
  chatSessionKey: string;
  /** Of the project that a new chat begins in. */
  projectOrigin: Project['project_origin'] | undefined;
}

/**
 * Collects what the alerts need from the session and the gate. The composer used here takes only
 * text, so both attachment lists stay empty.
 */
function alertsOf({ session, composer, gate, stopNotice }: ChatControlsProps) {
  const { thread, ui } = session;
  const { setUIState, setDismissedError } = ui;
  return buildChatAlerts({
    conversationError: composer.visibleError,
    // The error can come from two places. One in the UI state is simply cleared. One of the thread
    // isn't owned by this component, so it is only remembered as dismissed. If both exist, one
    // call handles just the UI error.
    onDismissConversationError() {
      if (ui.uiState.error) setUIState({ error: null });
      else setDismissedError(thread.error);
    },
    controlPhase: thread.actorControl?.phase,
    runtimeStatus: gate.notice,
    stopProgress: stopNotice,
    modelChange: null,
    failedAttachments: [],
    partialAttachments: [],
    // Has nothing to retry as long as both lists above are empty.
    onRetryAttachment: () => {},
    codingAgentError: session.agent.codingAgentError,
  });
}

/** What stands under the transcript: all that concerns the next prompt. */
export function ChatControls(props: ChatControlsProps) {
  const { session, composer, gate, access } = props;
  const { thread, chat, history, draft, ui } = session;
  const { conversation } = thread;
  const phase = thread.actorControl?.phase;
  // A turn that is being stopped hasn't ended yet, so it still counts as running. Without a phase,
  // no turn is running.
  const isRunning = phase === 'running' || phase === 'stopping';
  // A new chat has no conversation yet and must stay writable, hence the null check. In a
  // read-only chat the composer and the suggestions are missing, but a pending permission prompt
  // is still shown.
  const isReadOnly = conversation !== null && isSubagentConversation(conversation);

  /** The text is back in the field by then. */
  const tellRefusal = async (sending: Promise<void>) => {
    try {
      await sending;
    } catch (error) {
      // A cancelled preparation isn't reported as an error, but the promise still rejects below.
      if (!(error instanceof TurnPreparationCancelledError)) {
        ui.setUIState({ error: (error as Error).message });
      }
      // Without this, the composer would see a refused message as a successful one.
      throw error;
    }
  };
  const input: ChatInputProps = {
    // The second argument is the `performance.now()` value that the composer takes at the moment
    // of sending.
    onSubmit: (text, clickMonotonicMs) => tellRefusal(chat.handleSubmit(text, clickMonotonicMs)),
    onSteer: (text) => tellRefusal(chat.handleSteer(text)),
    isSteerReady: chat.isActiveTurnReadyToSteer,
    onCancel: () => void chat.handleCancel(),
    isTextDisabled: access.composerDisabled,
    isSendBlocked: gate.isSendBlocked,
    disabledReason: gate.disabledReason ?? undefined,
    isThinking: composer.isThinking,
    showStopButton: composer.showStopButton,
    isStopping: composer.isStopping,
    onDraftChange: draft.setDraftForCurrentScope,
  };
  return (
    <div ref={props.ref} className="chat-controls">
      <SearchHistoryBar history={history} />
      <ChatAlertList key={conversation?.id} alerts={alertsOf(props)} />
      <ComposerTray
        queuedMessages={thread.queuedMessages}
        plan={thread.plan}
        chatSessionKey={props.chatSessionKey}
        planProvenance={
          thread.plan ? thread.planProvenance.get(thread.plan.revisionKey) : undefined
        }
        isTurnRunning={isRunning}
        isSteerReady={chat.isActiveTurnReadyToSteer}
        activeSteerTargetId={thread.actorControl?.active_command_id ?? null}
        resolveAuthor={thread.isSharedChat ? thread.resolveQueuedAuthor : undefined}
        onSteerQueuedMessage={chat.handleQueuedSteer}
        onDeleteQueuedMessage={(message) => void chat.handleQueuedDelete(message)}
      />
      {chat.pendingPermissionPrompt ? (
        <PermissionPromptCard
          prompt={chat.pendingPermissionPrompt}
          selectedChoiceId={chat.selectedPermissionChoiceId}
          onSelect={(choice) => void chat.handlePermissionChoice(choice)}
          onDeny={() => void chat.handlePermissionDeny()}
        />
      ) : (
        !isReadOnly && <PlainComposer {...input} text={draft.currentComposerDraft} />
      )}
      {composer.showChatLanding && !chat.pendingPermissionPrompt && !isReadOnly && (
        <SuggestedPrompts
          mode={props.projectOrigin}
          disabled={access.composerDisabled}
          onSelect={draft.setDraftForCurrentScope}
        />
      )}
    </div>
  );
}
