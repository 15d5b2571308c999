/*
 * Draws a chat for the signed-in user and connects it to the rest of the app. ChatPage waits for a
 * user, then Chat builds one session from that user and the page props and hands it to the hooks
 * for the composer gate, the input and the row actions. Their results go down to the transcript
 * and the controls. A transcript row passes through renderRow, which decides whether it belongs to
 * the running turn, and then through StreamingRow, which reads growing text from the thread store.
 * Some hooks need the results of earlier ones, so their order in Chat matters.
 */
import { type ReactNode, useEffect, useMemo, useRef } from 'react';
import { ChatLanding } from '../composer/landing/chat-landing';
import { NoProviderNotice } from '../composer/landing/no-provider-notice';
import { UiLibraryControl } from '../composer/ui-library/ui-library-control';
import { selectedTextPillFrom } from '../conversation/pills/selected-text-pill';
import { withLatestAnswerText } from '../conversation/rows/answer-text-changes';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import { useLatestConversationState } from '../conversation/rows/use-newest-state';
import { classNames } from '../kit';
import { isSubagentConversation } from '../services/cloud/conversations/conversation';
import { PreviewLinkHandler } from '../services/links/preview-links';
import { useAuth } from '../services/session/auth-provider';
import { ChatMessageRow, type ChatMessageRowProps } from '../transcript/messages/chat-message-row';
import { TranscriptActionsProvider } from '../transcript/messages/transcript-actions';
import { ChatControls } from './chat-controls';
import type { ChatPageProps } from './chat-page-props';
import { ChatTranscript } from './chat-transcript';
import { isLoadingTurnMessages } from './turn-progress';
import {
  describeRemotePermissionRequest,
  findPreviewStartCall,
  isActiveTurnRow,
  replacePermissionStatusText,
} from './turn-rows';
import { useChatInputProps } from './use-chat-input';
import { useChatOverlayOffsets } from './use-chat-overlay-offsets';
import { type ChatSession, useChatSession } from './use-chat-session';
import { useRefreshCloudPreviewAfterAppStart } from './use-cloud-preview';
import { useComposerAvailability } from './use-composer-gate';
import { useDeploymentEnvironmentToolWatcher } from './use-deployment-environment-tool-watcher';
import { useFocusComposerAfterAnnotation } from './use-page-annotations';
import { useExposeChatActionsToSidePanel } from './use-published-chat-actions';
import { useTranscriptRowActions } from './use-row-actions';
import './chat-page.css';

/**
 * The user without null, because Chat is mounted only once somebody is signed in.
 */
type Viewer = NonNullable<ReturnType<typeof useAuth>['user']>;

/** Provides the data and functions that links in the conversation need to open a preview. */
function ChatLinks({
  session: { thread, runtime, showError },
  page: { conversationId, projectSurface, openPage },
  children,
}: {
  session: ChatSession;
  page: ChatPageProps;
  children: ReactNode;
}) {
  useRefreshCloudPreviewAfterAppStart(thread, runtime);
  return (
    <PreviewLinkHandler
      conversationId={conversationId}
      isChatOnOtherComputer={Boolean(projectSurface.remoteConversationId)}
      openPage={openPage}
      findCloudPreview={
        runtime.usesCloudRuntime ? runtime.runtimeHandoff.refreshPreview : undefined
      }
      onError={showError}
    >
      {children}
    </PreviewLinkHandler>
  );
}

interface StreamingRowProps extends ChatMessageRowProps {
  thread: ChatSession['thread']['threadStore'];
  /**
   * Null leaves the text of the row alone. Any string, even an empty one, is handed to
   * replacePermissionStatusText, so null and '' are not interchangeable.
   */
  question: string | null;
}

/** Shows a message. While the message is growing, only this component is rendered again, not the whole page. */
function StreamingRow({ thread, message, question, ...answer }: StreamingRowProps) {
  // The flag is true just for an AI row that is still streaming. Other rows pass false instead of
  // skipping the call, because React needs the same hooks on each render.
  const state = useLatestConversationState(thread, message.type === 'ai' && message.isStreaming);
  const newest = withLatestAnswerText(message, state);
  return (
    <ChatMessageRow
      message={question === null ? newest : replacePermissionStatusText(question, newest)}
      {...answer}
    />
  );
}

/**
 * Returns a function that opens the project's app, or undefined if the app is neither running nor ready to be started.
 */
function useOpenPreview(
  { previewUrl: localUrl, startPreview, openPage }: ChatPageProps,
  { runtime, showError }: ChatSession,
) {
  // With the cloud runtime the local URL is never consulted. If the cloud URL is missing, the
  // choice below falls through to startPreview even when a local URL exists.
  const previewUrl = runtime.usesCloudRuntime ? runtime.runtimeHandoff.cloudPreviewUrl : localUrl;
  // An existing URL wins over starting the app. The returned function discards its promise, so a
  // rejection has to be caught here and reported through showError. The function keeps its
  // identity until one of the dependencies changes.
  return useMemo(() => {
    const open = previewUrl ? () => openPage(previewUrl) : startPreview;
    return open ? () => void open().catch((error: Error) => showError(error.message)) : undefined;
  }, [previewUrl, startPreview, openPage, showError]);
}

function Chat({ viewer, ...page }: ChatPageProps & { viewer: Viewer }) {
  const { conversationId, findViewportChannel } = page;
  const session = useChatSession(viewer, page);
  // The transcript draws shownRows, while the checks on the running turn and on deployment tools
  // read session.liveRows.
  const { thread, shownRows: rows, parts } = session;
  const composerGate = useComposerAvailability(session, page);
  const { access, composer } = composerGate;
  // Has to come before the row actions and the side panel functions, since both use its
  // focusComposer.
  const composing = useChatInputProps({ ...composerGate, viewerId: viewer.id, session, page });
  const actions = useTranscriptRowActions(session, page, composing.focusComposer);
  const block = useRef<HTMLElement>(null);
  const controls = useRef<HTMLDivElement>(null);

  useFocusComposerAfterAnnotation(session.marking);
  const { findViewport } = session;
  // When either dependency changes, React runs the cleanup first, so the channel briefly holds
  // null before the new function is published. After unmounting it stays null, and no function of
  // a closed chat is left behind.
  useEffect(() => {
    findViewportChannel.publish(findViewport);
    return () => findViewportChannel.publish(null);
  }, [findViewportChannel, findViewport]);

  useExposeChatActionsToSidePanel(page, {
    pageMarking: session.marking,
    prefillPrompt(text) {
      parts.draft.offerText(text);
      composing.focusComposer();
    },
    askAgent: (prompt) => void session.chat.handleNextAction({ prompt }),
    isAgentBusy: () => thread.isActorBusy,
    // sourceKind is set after the spread, so it replaces any value that the passage brings along.
    // The message id travels separately, as the second argument of selectedTextPillFrom.
    addSelectedTextPill({ messageId, ...passage }) {
      const quoted = { ...passage, sourceKind: 'user_message' as const };
      parts.pills.addSelectedTextPill(selectedTextPillFrom(quoted, messageId));
      composing.focusComposer();
    },
  });

  // The second argument is true only when loading has ended and the thread holds the conversation
  // that the page shows. If the page has moved to 'b' while the thread still holds 'a', it is
  // false, so rows of 'a' are not taken for those of 'b'. For a new chat both sides are null and
  // count as equal.
  useDeploymentEnvironmentToolWatcher(
    conversationId,
    !thread.isLoading && (thread.conversation?.id ?? null) === conversationId,
    session.liveRows,
    page.onDeploymentToolUsed,
  );

  const { stoppableCommandId, activeAssistantMessageId } = thread;
  // A turn whose host is unavailable doesn't count as working, even if the session still calls it
  // active. No row is then live, so the streaming indicator and the permission text disappear with
  // it.
  const isWorking = session.isTurnActive && !access.turnHostUnavailable;
  const offsets = useChatOverlayOffsets(controls, block, isWorking);
  const isAwaiting = isLoadingTurnMessages({
    rows: session.liveRows,
    access,
    stoppableCommandId,
    activeAssistantMessageId,
    hasConversation: conversationId !== null,
    isLoading: thread.isLoading,
    isSyncing: thread.threadStore.state.projectionSync !== null,
  });
  // The first id that is neither null nor undefined wins. With no stoppable command and a pending
  // turn 'c2', the id is 'c2', whatever the actor control reports.
  const activeTurn = {
    commandId:
      stoppableCommandId ??
      session.pendingTurn?.commandId ??
      thread.actorControl?.active_command_id ??
      null,
    assistantMessageId: activeAssistantMessageId,
  };
  const openPreview = useOpenPreview(page, session);
  // Hides the text "waiting for permission" as soon as the user has answered, even if the agent hasn't received the
  // answer yet.
  const question = session.chat.isPermissionAnswered
    ? ''
    : describeRemotePermissionRequest(thread.conversation);
  // A live row gets the permission text but no preview button; a row outside the running turn gets
  // null as its question and may offer the preview if it contains a start call. The row's
  // streaming indicator gives way while isAwaiting is true, because the transcript then shows its
  // own loading status.
  const renderRow = (row: TranscriptRow) => {
    const isLive = isWorking && isActiveTurnRow(row, activeTurn);
    const hasPreview = openPreview && !isLive && findPreviewStartCall(row);
    return (
      <StreamingRow
        thread={thread.threadStore}
        message={row}
        question={isLive ? question : null}
        turnRunning={isLive}
        onOpenPreviewArtifact={hasPreview ? openPreview : undefined}
        isPreviewStopped={!page.previewUrl && page.startPreview !== null}
        showStreamingIndicator={isLive && !isAwaiting && !access.turnConnectionInterrupted}
      />
    );
  };

  const isReadOnly = thread.conversation !== null && isSubagentConversation(thread.conversation);
  // The landing wins over the provider notice, and a subagent conversation never gets that notice.
  // If neither applies the value is falsy, which ChatTranscript also reads as permission to show
  // the minimap.
  const landing = composer.showChatLanding ? (
    <ChatLanding projectName={page.activeProject?.name} />
  ) : (
    composer.showNoApiKeys &&
    !isReadOnly && (
      <NoProviderNotice
        onNavigateToSettings={page.onNavigateToSettings}
        usageNotice={parts.credits.usageNotice}
        onRefreshUsage={parts.credits.refresh}
        refreshing={parts.credits.refreshing}
      />
    )
  );
  return (
    <section
      ref={block}
      style={offsets}
      className={classNames('chat-area', composer.showChatLanding && 'chat-area--landing')}
    >
      {page.headerSlot}
      {page.chatOverlay}
      <ChatLinks session={session} page={page}>
        <TranscriptActionsProvider value={actions}>
          <div className="chat-page__conversation">
            <ChatTranscript
              conversationId={conversationId}
              session={session}
              rows={rows}
              renderRow={renderRow}
              landing={landing}
              footer={
                session.projectId && (
                  <UiLibraryControl
                    key={session.projectId}
                    projectId={session.projectId}
                    project={page.activeProject}
                    messages={thread.liveMessages}
                    busy={thread.isActorBusy}
                  />
                )
              }
              isWorking={isWorking}
              isConnectionInterrupted={access.turnConnectionInterrupted}
              isLoadingTurnMessages={isAwaiting}
            />
            <ChatControls
              ref={controls}
              page={page}
              session={session}
              composing={composing}
              {...composerGate}
            />
          </div>
        </TranscriptActionsProvider>
      </ChatLinks>
    </section>
  );
}

/** Shows a chat with its transcript and its composer. */
export function ChatPage(props: ChatPageProps) {
  // Without a user nothing is rendered, so the hooks in Chat, which need the viewer's id, don't
  // run before sign-in.
  const { user } = useAuth();
  return user && <Chat viewer={user} {...props} />;
}
