/*
 * Draws the area below the transcript and decides which of its parts are visible together.
 * `ChatControls` combines the session, the composer's availability and the input props, which its
 * caller has already computed, with the Git bar and two alert offers from its own hooks.
 * `createAlerts` maps these to the sources of the alert list. Two conditions control most of the
 * layout: whether a permission request replaces the composer, and whether the chat belongs to a
 * subagent and is therefore read-only.
 */
import { type RefObject, useState } from 'react';
import { attachmentProcessingNotice } from '../attachments/attachment-processing-notice';
import type { ComposerAttachment } from '../attachments/composer-attachment';
import { isUnsupportedFileType } from '../attachments/unsupported-file-type';
import { ChatInput } from '../composer/chat-input';
import { ComposerFooter } from '../composer/composer-footer';
import { SuggestedPrompts } from '../composer/landing/suggested-prompts';
import { NextActionPills } from '../composer/models/next-action-pills';
import { EnvVarRequestCard } from '../composer/requests/env-var-request-card';
import { ComposerTray } from '../composer/trays/composer-tray';
import { getSendBlockReason, getTypingBlockReason } from '../conversation/sending/send-obstacles';
import { classNames } from '../kit';
import { isSubagentConversation } from '../services/cloud/conversations/conversation';
import { SearchHistoryBar } from '../transcript/scrolling/search-history-bar';
import { ChatAlertList } from './chat-alert-list';
import { type AlertSources, type AttachmentProblem, buildChatAlerts } from './chat-alerts';
import type { ChatPageProps } from './chat-page-props';
import { ConnectionInterruptedNotice } from './connection-interrupted-notice';
import { MissingProviderNotice } from './missing-provider-notice';
import { PermissionPromptCard } from './permissions/permission-prompt-card';
import { TurnStatusRow } from './turn-status/turn-status-row';
import type { useChatInputProps } from './use-chat-input';
import type { ChatSession } from './use-chat-session';
import type { useComposerAvailability } from './use-composer-gate';
import { useFocusComposerAfterCardCloses } from './use-focus-after-card';
import { useFocusComposerWhenFocusedControlDisappears } from './use-focus-composer-after-removal';
import { useGitBar } from './use-git-bar';
import { useAlertForPromptsRemovedByOthers } from './use-removed-prompts';
import { useOfferToResendPrompt } from './use-repeat-prompt-offer';
import { getSuggestedNextActions } from './visible-rows';

/**
 * Includes the whole result of `useComposerAvailability`, such as `composer`, `sendFacts`,
 * `notice` and `access`. A field renamed in that hook therefore changes these props.
 */
interface ChatControlsProps extends ReturnType<typeof useComposerAvailability> {
  /**
   * Created by the caller. It must be attached to the root element below, because the hook that
   * restores the focus receives the same ref.
   */
  ref: RefObject<HTMLDivElement | null>;
  page: ChatPageProps;
  session: ChatSession;
  composing: ReturnType<typeof useChatInputProps>;
}

/**
 * If there is no notice for the attachment, the message is empty, and the alert shows the file
 * name and separator with nothing after them.
 */
const describeAttachment = (attachment: ComposerAttachment): AttachmentProblem => ({
  attachment,
  message: attachmentProcessingNotice(attachment)?.message ?? '',
});

/**
 * Files of an unsupported type are left out, so they cause neither an error alert nor a retry. The
 * type check expects the processing status under the name `status`, which is why the field is
 * renamed.
 */
const hasFailed = ({ status, processingStatus, error }: ComposerAttachment) =>
  status === 'error' && !isUnsupportedFileType({ status: processingStatus, error });

/**
 * Excludes failures, because `hasFailed` needs the status 'error' and this needs 'ready'. An
 * attachment is therefore never in both alerts.
 */
const isPartlyProcessed = ({ status, processingStatus }: ComposerAttachment) =>
  status === 'ready' && processingStatus === 'partial';

/**
 * Collects the alert sources from the session, the composer and the Git bar. `offers` is passed in
 * because its values come from hooks, which have to be called in the component.
 */
function createAlerts(
  { session, composer, notice, stopNotice, composing }: ChatControlsProps,
  gitBar: ReturnType<typeof useGitBar>,
  offers: Pick<AlertSources, 'repeatOffer' | 'removedPrompts'>,
) {
  const { thread, ui, parts, latestModelChange } = session;
  const { setUIState, setDismissedError } = ui;
  const { attachments } = parts.attachments;
  return buildChatAlerts({
    conversationError: composer.visibleError,
    // The two kinds of error are dismissed differently. An error in the UI state is simply
    // cleared. An error of the thread isn't cleared here, so it is recorded as dismissed instead.
    onDismissConversationError() {
      if (ui.uiState.error) setUIState({ error: null });
      else setDismissedError(thread.error);
    },
    controlPhase: thread.actorControl?.phase,
    isArchived: thread.conversation?.status === 'archived',
    gitNotice: gitBar.notice,
    worktreeRepair: gitBar.worktreeRepair,
    runtimeStatus: notice,
    stopProgress: stopNotice,
    modelChange: composer.showChatLanding ? latestModelChange : null,
    ...offers,
    failedAttachments: attachments.filter(hasFailed).map(describeAttachment),
    partialAttachments: attachments.filter(isPartlyProcessed).map(describeAttachment),
    // The alert's click handler doesn't wait for a result, so `void` drops the one returned here.
    onRetryAttachment: (localId) => void composing.handleRetryAttachment(localId),
    codingAgentError: parts.agent.codingAgentError,
  });
}

/**
 * Shows everything below the transcript: alerts, suggestions, queued messages, permission requests and the composer.
 */
export function ChatControls(props: ChatControlsProps) {
  const { page, session, composer, sendFacts, composing } = props;
  const { thread, chat, history, parts, isTurnActive } = session;
  const { conversation, plan, actorControl } = thread;
  const gitBar = useGitBar(page, session);
  // A pending request doesn't always replace the composer. If `isQuestionOpen` isn't true, the
  // card is shown above the text field, for example while the user is writing.
  const question = chat.pendingPermissionPrompt;
  const envValues = chat.pendingEnvRequest;
  const replacesComposer = sendFacts.isQuestionOpen === true;
  // The first argument is true while a card replaces the composer or asks for environment
  // variables, so the hook can tell when the last of them has closed.
  useFocusComposerAfterCardCloses(replacesComposer || envValues !== null, composing.focusComposer);
  // Returns props for the root element, where they are spread below. Without them, the hook would
  // not get the events it asks for.
  const focusAfterPress = useFocusComposerWhenFocusedControlDisappears(
    props.ref,
    composing.focusComposer,
  );
  // In a subagent's chat, the composer, suggestions and provider notice are hidden, but permission
  // requests and the form for environment variables can still be answered.
  const isReadOnly = conversation !== null && isSubagentConversation(conversation);
  // Adds the class for a card directly above a usable text field, so it needs a card, a composer
  // that isn't replaced and a chat that isn't read-only.
  const asksAboveField = (question || envValues) && !replacesComposer && !isReadOnly;
  // Whether a turn has run since the chat was opened. The status of earlier turns isn't shown.
  const [hasWorked, setHasWorked] = useState(isTurnActive);
  // Sets the state while rendering, so React renders again before it shows anything. The check of
  // `hasWorked` prevents an endless loop. The value never returns to false, which keeps the status
  // row visible after the turn ends.
  if (isTurnActive && !hasWorked) setHasWorked(true);
  // Undefined if a prompt can be sent. Otherwise it is the reason that the disabled suggestions
  // show.
  const refusal = getSendBlockReason(sendFacts);
  // Puts a suggested prompt in the draft and focuses the composer. It doesn't send the prompt,
  // unlike the suggested next actions, which go to `chat.handleNextAction`.
  const fillIn = (prompt: string) => {
    parts.draft.offerText(prompt);
    composing.focusComposer();
  };
  const repeatOffer = useOfferToResendPrompt(session, page.availableProviders);
  const removedPrompts = useAlertForPromptsRemovedByOthers(session, composing.focusComposer);
  // The keys with the conversation's ID reset the alerts and suggested actions when another
  // conversation is shown, including which alerts were dismissed. For a new chat the ID is
  // undefined, so they are also reset once its conversation exists.
  return (
    <div
      ref={props.ref}
      className={classNames('chat-controls', asksAboveField && 'chat-controls--asking')}
      {...focusAfterPress}
    >
      <SearchHistoryBar history={history} />
      {!isReadOnly && (
        <MissingProviderNotice
          isBeforeFirstPrompt={composer.showChatLanding}
          isForHost={composing.input.isForHost}
          onNavigateToSettings={page.onNavigateToSettings}
          focusComposer={composing.focusComposer}
        />
      )}
      <ChatAlertList
        key={`alerts ${conversation?.id}`}
        alerts={createAlerts(props, gitBar, { repeatOffer, removedPrompts })}
      />
      <NextActionPills
        key={`actions ${conversation?.id}`}
        actions={getSuggestedNextActions(session.liveRows)}
        open={!isReadOnly && !question && !envValues && !isTurnActive}
        disabled={refusal !== undefined || isTurnActive}
        disabledReason={refusal}
        onSelect={chat.handleNextAction}
      />
      {page.isPanelFullscreen && hasWorked && (
        <TurnStatusRow
          thread={thread.threadStore}
          rows={session.liveRows}
          isRunning={isTurnActive}
          isStopping={composer.isStopping}
          pendingTurn={session.pendingTurn}
          onStop={thread.stoppableCommandId ? () => void chat.handleCancel() : undefined}
        />
      )}
      {page.isPanelFullscreen && props.access.turnConnectionInterrupted && (
        <div className="turn-status-row__summary">
          <ConnectionInterruptedNotice />
        </div>
      )}
      <ComposerTray
        queuedMessages={thread.queuedMessages}
        plan={plan}
        chatSessionKey={page.chatSessionKey}
        planProvenance={plan ? thread.planProvenance.get(plan.revisionKey) : undefined}
        isTurnRunning={actorControl?.phase === 'running' || actorControl?.phase === 'stopping'}
        isSteerReady={chat.isActiveTurnReadyToSteer}
        activeSteerTargetId={actorControl?.active_command_id ?? null}
        resolveAuthor={thread.isSharedChat ? thread.resolveQueuedAuthor : undefined}
        attachmentPreview={parts.files}
        onSteerQueuedMessage={chat.handleQueuedSteer}
        onDeleteQueuedMessage={(message) => void chat.handleQueuedDelete(message)}
      />
      {envValues && (
        <EnvVarRequestCard
          key={envValues.request.requestId}
          request={envValues.request}
          // Hides the form for environment variables during a permission request. If the form were removed, the entered
          // values would be lost.
          hidden={question !== null}
          busy={envValues.busy}
          error={envValues.error}
          onSubmit={(answer) => void envValues.submit(answer)}
          onDismiss={() => void envValues.dismiss()}
        />
      )}
      {question && (
        <PermissionPromptCard
          prompt={question}
          selectedChoiceId={chat.selectedPermissionChoiceId}
          onSelect={(choice) => void chat.handlePermissionChoice(choice)}
          onDeny={() => void chat.handlePermissionDeny()}
        />
      )}
      {!isReadOnly &&
        (replacesComposer ? (
          <ComposerFooter
            contextUsage={composing.input.contextUsage}
            draft={composing.input.initialDraft ?? ''}
          >
            {gitBar.bar}
          </ComposerFooter>
        ) : (
          <ChatInput {...composing.input} footer={gitBar.bar} />
        ))}
      {composer.showChatLanding && !question && !isReadOnly && (
        <SuggestedPrompts
          key={parts.draft.composerScopeKey}
          scopeKey={parts.draft.composerScopeKey}
          mode={page.activeProject?.project_origin}
          disabled={getTypingBlockReason(sendFacts) !== undefined}
          onSelect={fillIn}
        />
      )}
    </div>
  );
}
