/*
 * Chooses between a subagent's messages, an error, a loading placeholder and an empty state.
 * `Content` gets the chat from `useSubagentChat` and checks these cases in a fixed order, so
 * messages that are already loaded win over a later failure. `SubagentRows` hands the rows to the
 * viewport hook and the message list, and `useReadOnlyActions` supplies the labels and seeds of
 * prompt authors. The side panel's context must be present, because the ID of the chat on screen
 * and the model catalog come from it.
 */
import { useMemo } from 'react';
import { Button, EmptyState, PanelSkeleton } from '../../kit';
import type { DelegationRun } from '../../services/cloud/actors/actor-requests';
import { useConversationRoster } from '../../services/placement/use-conversation-roster';
import { useAuth } from '../../services/session/auth-provider';
import { ChatMessageRow } from '../../transcript/messages/chat-message-row';
import {
  type TranscriptActions,
  TranscriptActionsProvider,
} from '../../transcript/messages/transcript-actions';
import { ChatMessageList } from '../../transcript/scrolling/chat-message-list';
import { useChatViewport } from '../../transcript/scrolling/use-chat-viewport';
import { useBackgroundTasksAndAgents } from './background-work';
import { useSubagentChat } from './use-subagent-chat';

type Chat = NonNullable<ReturnType<typeof useSubagentChat>['chat']>;

/** Returns actions for the rows of a subagent's conversation, which can only be read. */
function useReadOnlyActions(): TranscriptActions {
  const { user } = useAuth();
  const { conversationId, modelCatalog: models } = useBackgroundTasksAndAgents();
  const { model_catalog: modelCatalog } = models;
  // The roster is that of the chat on screen, not of the subagent's own chat. With no chat on
  // screen, null is passed instead.
  const roster = useConversationRoster(
    conversationId ? { id: conversationId, project_id: null } : null,
  );
  const ownId = user?.id;
  const ownName = user?.display_name?.trim() || 'You';
  return useMemo(
    () => ({
      modelCatalog,
      // Authors other than the user share one neutral label. The seed is the email if the roster
      // lists the author, otherwise the ID, so an incomplete roster still gives a seed.
      resolvePromptAuthor: (authorId) => ({
        label: authorId === ownId ? ownName : 'Participant',
        seed: roster.find(({ userId }) => userId === authorId)?.email ?? authorId,
        isSelf: authorId === ownId,
      }),
    }),
    [modelCatalog, ownId, ownName, roster],
  );
}

/** The messages of a subagent's conversation. Unlike in other chats, they are all loaded at once. */
function SubagentRows({ conversationId, chat }: { conversationId: string; chat: Chat }) {
  const { rows, isRunning } = chat;
  const { user } = useAuth();
  // Paging is switched off with fixed values: the rows are already here when this component
  // mounts, so nothing is loading and there is nothing older to fetch.
  const { messagesContainerRef, chatThreadRef, viewport } = useChatViewport({
    conversationId,
    viewportScopeId: user?.id ?? '',
    messages: rows,
    isLoadingConversation: false,
    hasCachedConversation: true,
    isLoadingOlder: false,
    hasMoreOlder: false,
    loadOlder: () => {},
  });
  return (
    <div
      ref={messagesContainerRef as React.RefObject<HTMLDivElement>}
      className="chat-thread-scroll"
    >
      <div ref={chatThreadRef} className="chat-thread">
        <TranscriptActionsProvider value={useReadOnlyActions()}>
          <ChatMessageList
            messages={rows}
            viewport={viewport}
            renderRow={(row, index) => (
              <ChatMessageRow
                message={row}
                turnRunning={isRunning && index === rows.length - 1}
                showStreamingIndicator={isRunning}
              />
            )}
          />
        </TranscriptActionsProvider>
      </div>
    </div>
  );
}

function Content({ run }: { run: DelegationRun }) {
  const { conversationId } = useBackgroundTasksAndAgents();
  const { chat, hasFailed, tryAgain: retry } = useSubagentChat(run, conversationId);
  if (chat && chat.rows.length > 0) {
    return <SubagentRows conversationId={run.child_conversation_id ?? ''} chat={chat} />;
  }
  if (hasFailed) {
    return (
      <EmptyState
        kind="generic-error"
        title="Couldn't load this chat"
        description="The subagent's conversation is unavailable right now."
        actions={<Button onClick={retry}>Try again</Button>}
      />
    );
  }
  // Requires a child conversation, since `useSubagentChat` loads nothing without one and the
  // placeholder would stay until one exists.
  if (!chat && run.child_conversation_id) {
    return <PanelSkeleton label="Loading conversation" variant="transcript" />;
  }
  // Left are runs without a child conversation and chats that loaded empty. If such a run has an
  // error, its text replaces the invitation to wait for messages.
  return (
    <EmptyState
      kind="subagents"
      title={run.error ? 'No chat to show' : 'No chat yet'}
      description={
        run.error || run.summary || 'Messages appear here once this subagent starts working.'
      }
    />
  );
}

/** The conversation of a subagent: its task and everything it has written. */
export const SubagentTranscript = ({ run }: { run: DelegationRun }) => (
  <section className="subagent-chat" aria-label={`${run.title || 'Subagent'} read-only chat`}>
    <Content run={run} />
  </section>
);
