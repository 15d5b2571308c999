/*
 * Joins the hooks behind a chat page into one session object. The hooks run from top to bottom,
 * because later ones take the results of earlier ones: first the thread and its UI state, then the
 * runtime and the composer state, then the visible rows, and at the end the connection, the
 * submission functions and the controller. The refs from the open-conversation tracker are shared
 * between several of these hooks. Errors from the runtime, the composer, submission and the
 * controller meet in the same UI state through `showError`.
 */
import { useCallback, useMemo, useState } from 'react';
import type { AuthUser } from '../../shared/channels/auth';
import { useConversationRuntime } from '../conversation/runtime/use-conversation-runtime';
import { createTemporaryPromptRows } from '../conversation/sending/preparing-rows';
import type { Viewer } from '../conversation/thread/find-prompt-author';
import { useChatThread } from '../conversation/thread/use-chat-thread';
import { useChatConnection } from '../conversation/use-chat-connection';
import { useChatController } from '../conversation/use-chat-controller';
import { useChatUiState } from '../conversation/use-chat-ui-state';
import { useOpenConversationTracker } from '../conversation/use-open-conversation';
import { useSessionId } from '../services/session/use-session-id';
import type { ChatPageProps } from './chat-page-props';
import { findFinishedDocumentPath } from './finished-document';
import { useComposerState } from './use-composer-parts';
import { useLatestUserTurn } from './use-latest-user-turn';
import { useRestorePromptToComposer } from './use-restore-prompt';
import { usePromptSubmissionFunctions } from './use-submission';
import { useTranscriptRowsAndSearch } from './use-transcript-view';

/**
 * Memoizes by the three fields instead of the user object, so a new user object with the same
 * values still gives the same viewer. A missing name or email becomes null.
 */
const useThreadViewer = ({ id, display_name, primary_email }: AuthUser): Viewer =>
  useMemo(
    () => ({ id, displayName: display_name ?? null, email: primary_email ?? null }),
    [id, display_name, primary_email],
  );

/** Provides a page's conversation, the state of its agent runtime, and the functions that act on the conversation. */
export function useChatSession(viewer: AuthUser, props: ChatPageProps) {
  const { conversationId, chatSessionKey, activeProject } = props;
  const open = useOpenConversationTracker(viewer.id, conversationId);
  const { activeConversationIdRef, locallyCreatedConversationIdRef } = open;

  const thread = useChatThread({
    conversationId,
    chatSessionKey,
    locallyCreatedConversationIdRef,
    viewer: useThreadViewer(viewer),
  });
  const { conversation } = thread;
  const ui = useChatUiState({
    conversationId,
    conversation,
    isActorActive: thread.isActorBusy,
    onConversationUpdated: props.onConversationUpdated,
    onBusyChange: props.onBusyChange,
  });
  const { setUIState } = ui;
  const showError = useCallback((error: string | null) => setUIState({ error }), [setUIState]);

  // The project's current folder. An error is hidden when this changes, because it may be about the previous folder.
  const folder = activeProject?.path;
  const [knownFolder, setKnownFolder] = useState(folder);
  // Sets state while rendering instead of in an effect, so React renders again with the new folder
  // before the old error can be painted. The comparison ends the loop: in the next pass both
  // values are equal.
  if (knownFolder !== folder) {
    setKnownFolder(folder);
    setUIState({ error: null });
  }

  // The IDs must match too, so that a conversation other than the page's one can't supply the
  // project or make the setup kickoff ready.
  const isLoaded = conversation !== null && conversation.id === conversationId;
  // Stays null for an existing chat, so that the active project isn't taken for the chat's own
  // project while the conversation is still loading.
  const ofNewChat = conversationId ? null : activeProject?.id;
  // A loaded conversation decides alone, even if its `project_id` is null. Before that, a new chat
  // takes the active project, and the project surface is the fallback for both cases.
  const projectId = isLoaded
    ? conversation.project_id
    : (ofNewChat ?? props.projectSurface.projectId ?? null);

  const sessionId = useSessionId();
  const runtime = useConversationRuntime({
    conversation,
    viewerId: viewer.id,
    sessionId,
    projectPath: props.projectSurface.projectPath ?? null,
    activeConversationIdRef,
    setConversation: thread.setConversation,
    onConversationUpdated: props.onConversationUpdated,
    onError: showError,
    reloadProjection: thread.reloadProjection,
  });

  const parts = useComposerState({
    accountId: viewer.id,
    projectId,
    conversationId,
    activeConversationIdRef,
    thread,
    availableProviders: props.availableProviders,
    providersLoaded: props.providersLoaded,
    fileViewer: props.fileViewer,
    showError,
  });
  const { arePreferencesResolved, agent, auto, context } = parts;
  const restorePromptToComposer = useRestorePromptToComposer({ parts, showError });
  const { setupKickoff } = props;
  // The temporary rows for the first prompt of a new project. They are shown immediately, even if the prompt is sent
  // later.
  const heldRows = useMemo(() => {
    // Null, unlike an empty array, lets the `??` below fall through to the preparing messages of
    // the UI state.
    if (!setupKickoff) return null;
    const { clientMessageId: commandId, message: content } = setupKickoff;
    // The time is taken once per kickoff and viewer, so the temporary rows keep their timestamp
    // when the page renders again.
    const createdAt = new Date().toISOString();
    const draft = { commandId, content, createdAt, attachmentFilenames: [], pills: [] };
    return createTemporaryPromptRows(draft, viewer.id);
  }, [setupKickoff, viewer.id]);
  const view = useTranscriptRowsAndSearch({
    conversationId,
    viewerId: viewer.id,
    thread,
    preparingMessages: heldRows ?? ui.uiState.preparingMessages,
    isCompacted: context.contextUsage.compactionNoticePending,
  });
  // Only `pendingTurn` is used here. The remaining fields go to the submission functions as
  // `preparation`.
  const { pendingTurn, ...preparation } = useLatestUserTurn({
    channel: props.latestUserTurnChannel,
    chat: { conversationId, chatSessionKey, projectId },
    rows: view.liveRows,
    commandsById: thread.threadStore.state.commandsById,
    isActorBusy: thread.isActorBusy,
  });

  // Whether the next queued prompt is about to run. The chat then counts as active, although no turn is running at that
  // moment.
  const isNextDue = thread.actorControl?.phase === 'idle' && thread.queuedMessages.length > 0;
  // One of the three signals is enough. For example, without a stoppable command or a pending
  // turn, the phase 'idle' with one queued message still gives true, but an empty queue gives
  // false.
  const isTurnActive = thread.stoppableCommandId !== null || pendingTurn !== null || isNextDue;

  const connection = useChatConnection({
    conversationId,
    chatSessionKey,
    sessionId,
    thread,
    onContextUsage: context.applyRealtimeContextUsage,
    // Events for which no finished document path is found are ignored.
    onDocumentEvent(event) {
      const path = findFinishedDocumentPath(event);
      if (path) props.fileViewer.openDocument(path, '');
    },
  });
  const submission = usePromptSubmissionFunctions({
    page: props,
    open,
    projectId,
    thread,
    runtime,
    parts,
    connection,
    viewport: view.viewport,
    preparation,
    restorePromptToComposer,
    showError,
  });
  // Comes after the submission functions, because it needs their `ensureConversation` and
  // `inputs`. The kickoff counts as ready only when the preferences are resolved, automatic model
  // routing has settled, the conversation is loaded and the agent selection belongs to this same
  // conversation.
  const chat = useChatController({
    accountId: viewer.id,
    chatSessionKey,
    conversationId,
    sessionId,
    open,
    connection,
    ensureConversation: submission.ensureConversation,
    thread,
    arePreferencesResolved,
    submission: submission.inputs,
    showError,
    withdrawError: ui.withdrawError,
    // While held rows of a setup kickoff exist, they take precedence over the rows stored here.
    showPreparing: (preparingMessages) => setUIState({ preparingMessages }),
    setupKickoff,
    setupKickoffReady:
      arePreferencesResolved &&
      auto.settled &&
      isLoaded &&
      agent.codingAgentConversationId === conversationId,
    onSetupKickoffHandled: props.onSetupKickoffHandled,
  });

  return {
    thread,
    chat,
    runtime,
    ui,
    ...view,
    ensureConversation: submission.ensureConversation,
    pendingTurn,
    isTurnActive,
    projectId,
    parts,
    marking: submission.marking,
    restorePromptToComposer,
    showError,
    sessionId,
    sendConditions: submission.sendConditions,
    isHeldBack: submission.isHeldBack,
  };
}

/**
 * Derived from the returned object, so a field that is added or removed above changes this type
 * for the code that receives a session.
 */
export type ChatSession = ReturnType<typeof useChatSession>;
