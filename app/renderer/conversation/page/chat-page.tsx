/*
 * Puts a conversation together: it creates the chat session, derives the composer gate and the row
 * actions from it, and passes all three to the transcript and the controls below it. Rows get
 * their actions through a context, whose value is memoized so that streaming updates don't replace
 * it. The page also publishes the viewport through which the find bar reaches the transcript, and
 * withdraws it when the page goes away. Without a signed-in user, nothing is rendered.
 */
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { ChatLanding } from '../../composer/landing/chat-landing';
import { NoProviderNotice } from '../../composer/landing/no-provider-notice';
import { classNames } from '../../kit';
import type { ChatPageProps } from '../../regions';
import { resolveCloudPreviewLink } from '../../services/links/cloud-preview-links';
import { CloudPreviewLinkProvider } from '../../services/links/use-cloud-preview-links';
import { usePlatform } from '../../services/platform/platform-provider';
import { useAuth } from '../../services/session/auth-provider';
import {
  type TranscriptActions,
  TranscriptActionsProvider,
} from '../../transcript/messages/transcript-actions';
import { PullRequestLinkProvider } from '../pull-requests/pull-request-links';
import type { TranscriptRow } from '../rows/transcript-row';
import { ChatControls } from './chat-controls';
import { ChatTranscript } from './chat-transcript';
import { PlainRow } from './plain-row';
import { isAwaitingMessages } from './turn-progress';
import { useChatOverlayOffsets } from './use-chat-overlay-offsets';
import { type ChatSession, useChatSession } from './use-chat-session';
import { useComposerGate } from './use-composer-gate';
import { useFinishedCommands } from './use-finished-commands';
import { useProjectFiles } from './use-project-files';
import './chat-page.css';

/**
 * The user without null, so that the hooks in `Chat` needn't handle a missing one. `ChatPage` does
 * the check before it renders `Chat`.
 */
type Viewer = NonNullable<ReturnType<typeof useAuth>['user']>;

/** What the rows of the transcript can do here; stays the same while they change. */
function useActions(
  { thread, chat, ui, context, runtime }: ChatSession,
  props: ChatPageProps,
): TranscriptActions {
  const { projectSurface, availableProviders } = props;
  const { setUIState } = ui;
  // Memoized because it is passed to `useProjectFiles`, whose functions end up in the memoized
  // actions below.
  const showError = useCallback((error: string) => setUIState({ error }), [setUIState]);
  const { fileExists, openFile, filesChanged } = useProjectFiles(projectSurface, showError);

  // Tells whether the conversation was already loaded at the last commit. Commands that are
  // reported as finished while the chat is still loading thus don't count as a change to the
  // project's files.
  const wasLoaded = useRef(false);
  const isLoaded = thread.conversation !== null;
  // Each report refreshes the context usage. The files are refreshed only in a chat that was
  // loaded before, and the host runtime only if one of the commands has run here.
  useFinishedCommands(props.conversationId, thread.threadStore.state.commandsById, (finished) => {
    if (wasLoaded.current) filesChanged();
    context.refreshContextUsage();
    // A turn may have moved the chat into a folder of its own.
    if (finished.some(({ hasRunHere }) => hasRunHere)) runtime.refreshHostRuntime();
  });
  // Runs after every commit, because it has no dependency list. It must stay below
  // `useFinishedCommands`: effects run in the order of their declaration, so an effect in that
  // hook still sees the value of the previous commit.
  useEffect(() => {
    wasLoaded.current = isLoaded;
  });

  // The single values are taken out of their objects so that the memo below depends on them, and
  // not on objects that may be new in each render.
  const { handleRetryMessage, handleResubmitMessage } = chat;
  const { isSharedChat, resolveQueuedAuthor } = thread;
  const { model_catalog: modelCatalog } = availableProviders;
  const projectPath = projectSurface.projectPath ?? undefined;
  // A new object would render every consumer of the context again. Optional actions are left out
  // entirely when they aren't available: without `openFile` there are no open callbacks, and only
  // shared chats can resolve the author of a prompt.
  return useMemo(
    () => ({
      projectPath,
      fileExists,
      modelCatalog,
      ...(openFile && {
        // These three callbacks pass on only the path and discard the promise.
        // `onOpenArtifactWith` is `openFile` itself, so it takes all its arguments and returns its
        // result.
        onOpenFile: (path) => void openFile(path),
        onOpenDocument: (path) => void openFile(path),
        onOpenArtifact: (path) => void openFile(path),
        onOpenArtifactWith: openFile,
      }),
      ...(isSharedChat && { resolvePromptAuthor: resolveQueuedAuthor }),
      onRetryMessage: handleRetryMessage,
      onResubmitMessage: handleResubmitMessage,
    }),
    [
      projectPath,
      fileExists,
      modelCatalog,
      openFile,
      isSharedChat,
      resolveQueuedAuthor,
      handleRetryMessage,
      handleResubmitMessage,
    ],
  );
}

/**
 * The order of the hooks matters: the session comes first, because the gate and the actions are
 * built from it. Both refs are attached in the markup below and shared with
 * `useChatOverlayOffsets`.
 */
function Chat({ viewer, ...props }: ChatPageProps & { viewer: Viewer }) {
  const { conversationId, activeProject, findViewportChannel } = props;
  const session = useChatSession(viewer, props);
  const { thread, shownRows: rows, viewport } = session;
  const composing = useComposerGate(session, props);
  const { access, composer } = composing;
  const actions = useActions(session, props);
  const conversationBlock = useRef<HTMLDivElement>(null);
  const controls = useRef<HTMLDivElement>(null);
  useChatOverlayOffsets(controls, conversationBlock);

  const { findViewport } = viewport;
  // The cleanup publishes null, so nobody keeps the viewport of a page that is gone. When the
  // viewport changes, subscribers therefore get null first and then the new one.
  useEffect(() => {
    findViewportChannel.publish(findViewport);
    return () => findViewportChannel.publish(null);
  }, [findViewportChannel, findViewport]);

  const { openExternal } = usePlatform();
  const openPreview = useCallback(
    (link: string) => {
      // A link that can't be resolved for this conversation opens nothing.
      const preview = resolveCloudPreviewLink(conversationId, link);
      if (preview) openExternal(preview.url);
    },
    [conversationId, openExternal],
  );
  const { resolveQueuedAuthor } = thread;
  // Finds the prompt that a retry sends again, which is the nearest user row above. With the rows
  // user "A", answer, user "B", answer, the row at index 3 gets "B" and the one at index 1 gets
  // "A". If there is no prompt above, the text is empty.
  const renderRow = (row: TranscriptRow, index: number) => (
    <PlainRow
      row={row}
      retryText={rows.slice(0, index).findLast(({ type }) => type === 'user')?.content ?? ''}
      resolveAuthor={resolveQueuedAuthor}
    />
  );
  // The landing page takes precedence, so the notice about missing API keys appears only when the
  // landing page doesn't.
  const landing = composer.showChatLanding ? (
    <ChatLanding projectName={activeProject?.name} />
  ) : (
    composer.showNoApiKeys && <NoProviderNotice onNavigateToSettings={props.onNavigateToSettings} />
  );
  return (
    <section
      ref={conversationBlock}
      className={classNames('chat-area', composer.showChatLanding && 'chat-area--landing')}
    >
      {props.headerSlot}
      {props.chatOverlay}
      <CloudPreviewLinkProvider conversationId={conversationId} openPreview={openPreview}>
        <PullRequestLinkProvider
          conversation={thread.conversation}
          project={activeProject}
          onOpen={openExternal}
        >
          <TranscriptActionsProvider value={actions}>
            <div className="chat-page__conversation">
              <ChatTranscript
                conversationId={conversationId}
                session={session}
                rows={rows}
                renderRow={renderRow}
                landing={landing}
                isWorking={thread.stoppableCommandId !== null && !access.turnHostUnavailable}
                isConnectionInterrupted={access.turnConnectionInterrupted}
                isAwaitingMessages={isAwaitingMessages({
                  rows,
                  access,
                  stoppableCommandId: thread.stoppableCommandId,
                  activeAssistantMessageId: thread.activeAssistantMessageId,
                  hasConversation: conversationId !== null,
                  isLoading: thread.isLoading,
                  isSyncing: thread.threadStore.state.projectionSync !== null,
                })}
              />
              <ChatControls
                chatSessionKey={props.chatSessionKey}
                ref={controls}
                session={session}
                projectOrigin={activeProject?.project_origin}
                {...composing}
              />
            </div>
          </TranscriptActionsProvider>
        </PullRequestLinkProvider>
      </CloudPreviewLinkProvider>
    </section>
  );
}

/** A conversation, with all that can be done in it. */
export function ChatPage(props: ChatPageProps) {
  // When the user signs out, `Chat` is unmounted and its local state is lost.
  const { user } = useAuth();
  return user && <Chat viewer={user} {...props} />;
}
