/*
 * Runs the hooks of a chat page without its visible parts, so that browser tests can open a
 * conversation, send prompts and inspect the result. Opening a chat renders the account's
 * providers, then a component that returns null but copies its thread, connection and send
 * obstacles into a shared object at each rendering. A separate function reads the transcript
 * directly from the service, for comparison with what the page holds.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { AccountQueryClientProvider } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import { AuthProvider, useAuth } from '../../services/session/auth-provider';
import {
  actorProjectionReducer,
  createConversationActorState,
} from '../actor/actor-projection-reducer';
import { readCachedConversation } from '../records/conversation-metadata';
import { buildTranscriptRows } from '../rows/build-transcript-rows';
import { useConversationRuntime } from '../runtime/use-conversation-runtime';
import { createCommandId } from '../sending/prompt-draft';
import { sendMessage } from '../sending/send-message';
import { listSendObstacles, type Obstacle } from '../sending/send-obstacles';
import { useChatConnection } from '../use-chat-connection';
import type { ChatThread } from './chat-thread';
import { useChatThread } from './use-chat-thread';

/** Exposes the state of the rendered chat page to browser tests. */
export const shown: {
  /**
   * All members are optional because they are missing until the chat page has rendered for the
   * first time. There is one such object for the module, so with two open chats the last one
   * rendered determines its content.
   */
  thread?: ChatThread;
  connection?: ReturnType<typeof useChatConnection>;
  obstacles?: Obstacle[];
  send?(message: string): Promise<unknown>;
} = {};

const ignore = () => {};

function ChatPage({ conversationId, userId }: { conversationId: string; userId: string }) {
  const thread = useChatThread({
    conversationId,
    chatSessionKey: 'page',
    locallyCreatedConversationIdRef: useRef(null),
    viewer: { id: userId, displayName: null, email: null },
  });
  // Assigned during rendering, so tests see the values of the latest rendering and must poll for
  // changes.
  shown.thread = thread;
  const connection = useChatConnection({
    conversationId,
    chatSessionKey: 'page',
    sessionId: null,
    thread,
    onDocumentEvent: ignore,
    onContextUsage: ignore,
  });
  shown.connection = connection;
  const client = useQueryClient();
  const { setConversation } = thread;
  const { access } = useConversationRuntime({
    conversation: thread.conversation,
    viewerId: userId,
    sessionId: null,
    projectPath: null,
    activeConversationIdRef: useRef(conversationId),
    setConversation,
    onConversationUpdated: ignore,
    onError: ignore,
    reloadProjection: thread.reloadProjection,
  });
  shown.obstacles = listSendObstacles({ place: access, isLoadingChat: thread.isLoading });
  // A function rather than an object, since `sendMessage` expects to ask for the context itself.
  const getContext = () => ({
    accountId: userId,
    arePreferencesResolved: true,
    heldConversation: (id: string) => readCachedConversation(client, id),
    presence: () => 'here' as const,
    setConversation,
    onSending: ignore,
    // Sending through an agent runtime on this computer fails with a clear error, so only prompts
    // that go through the cloud service can succeed.
    sendHostMessage: () => Promise.reject(new Error('No agent runtime here')),
  });
  // Each call creates a new command ID, so sending the same text twice gives two separate prompts.
  shown.send = (message) =>
    sendMessage(getContext, {
      command_id: createCommandId(),
      conversation_id: conversationId,
      kind: 'send',
      author_id: userId,
      content: message,
      metadata: { model_selection: { provider: 'openai', model_id: 'some-model' } },
    });
  return null;
}

function AccountPage({ conversationId }: { conversationId: string }) {
  // Undefined until a user is signed in. Until then the chat page isn't rendered, because it needs
  // the user's ID.
  const userId = useAuth().user?.id;
  return (
    <AccountQueryClientProvider accountId={userId ?? null}>
      {userId && <ChatPage conversationId={conversationId} userId={userId} />}
    </AccountQueryClientProvider>
  );
}

/** Opens a chat page, and returns a function that closes it. */
export function openChat(conversationId: string): () => void {
  // The element is never attached to the document. Effects and requests run all the same, but
  // nothing becomes visible.
  const root = createRoot(document.createElement('div'));
  root.render(
    <AuthProvider>
      <AccountPage conversationId={conversationId} />
    </AuthProvider>,
  );
  // Unmounting runs the clean-up of the hooks, but leaves the last values in `shown`.
  return () => root.unmount();
}

/** Reads the conversation from the cloud service and returns its transcript rows. */
export async function readTranscriptRows(conversationId: string) {
  const projection = await cloudApi.getActorConversationProjection(conversationId, { limit: 200 });
  // Starts from an empty state, so the rows depend only on the response and not on what an open
  // page has cached or received live.
  const state = createConversationActorState(conversationId);
  return buildTranscriptRows(
    actorProjectionReducer(state, { type: 'projection_applied', projection }),
  );
}
