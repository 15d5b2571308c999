import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { withDeadline } from '../../../base/common/deadline';
import type { AuthUser } from '../../shared/channels/auth';
import type { ChatController } from '../conversation/chat-controller';
import { answerRowId } from '../conversation/rows/build-assistant-row';
import { useConversationRuntime } from '../conversation/runtime/use-conversation-runtime';
import { passGate } from '../conversation/sending/send-gate';
import type { SendFacts } from '../conversation/sending/send-obstacles';
import type { SubmissionInputs } from '../conversation/sending/submission-inputs';
import type { Viewer } from '../conversation/thread/author-of-prompt';
import { useChatThread } from '../conversation/thread/use-chat-thread';
import { useArrival } from '../conversation/use-arrival';
import { useChatController } from '../conversation/use-chat-controller';
import { useChatUiState } from '../conversation/use-chat-ui-state';
import type { ChatPageProps } from '../regions';
import { RuntimeAdmissionError } from '../services/cloud/errors/runtime-admission-error';
import { refreshProjectCheckout } from '../services/placement/refresh-project-checkout';
import { useSessionId } from '../services/session/use-session-id';
import { createSnapshotStore } from '../services/snapshot-store';
import { useChatViewport } from '../transcript/scrolling/use-chat-viewport';
import { useFindViewport } from '../transcript/scrolling/use-find-viewport';
import { useSearchHistoryWindow } from '../transcript/scrolling/use-search-history-window';
import { finishedDocument } from './finished-document';
import { useComposerParts } from './use-composer-parts';
import { useLatestUserTurn } from './use-latest-user-turn';
import { usePageMarking } from './use-page-marking';
import { usePutBackPrompt } from './use-put-back-prompt';
import { useTranscriptNotices } from './use-transcript-notices';
import { visibleRows } from './visible-rows';

const MODELS_PATIENCE_MS = 20_000;
const NO_MODELS = 'Your models could not be loaded. Check your connection and try again.';

/** The conversation on screen, for what ends after the user may have left it. */
function useOpenConversation(conversationId: string | null) {
  const activeConversationIdRef = useRef(conversationId);
  const locallyCreatedConversationIdRef = useRef<string | null>(null);
  useLayoutEffect(() => {
    activeConversationIdRef.current = conversationId;
    locallyCreatedConversationIdRef.current = null;
  }, [conversationId]);
  return { activeConversationIdRef, locallyCreatedConversationIdRef };
}

const useThreadViewer = ({ id, display_name, primary_email }: AuthUser): Viewer =>
  useMemo(
    () => ({ id, displayName: display_name ?? null, email: primary_email ?? null }),
    [id, display_name, primary_email],
  );

/** The conversation of a page, where it runs, and all that can be done with it. */
export function useChatSession(viewer: AuthUser, props: ChatPageProps) {
  const { conversationId, chatSessionKey, activeProject } = props;
  const { activeConversationIdRef, locallyCreatedConversationIdRef } =
    useOpenConversation(conversationId);

  const thread = useChatThread({
    conversationId,
    chatSessionKey,
    locallyCreatedConversationIdRef,
    viewer: useThreadViewer(viewer),
  });
  const { conversation, messages, liveMessages, answerPreview, previewConversationId } = thread;
  const ui = useChatUiState({
    conversationId,
    conversation,
    isActorActive: thread.isActorBusy,
    onConversationUpdated: props.onConversationUpdated,
    onBusyChange: props.onBusyChange,
  });
  const { setUIState } = ui;
  const showError = useCallback((error: string | null) => setUIState({ error }), [setUIState]);
  const { preparingMessages } = ui.uiState;
  const [rows, liveRows] = useMemo(() => {
    const present = { preparingMessages, answerPreview, previewConversationId };
    const shown = visibleRows({ messages, ...present });
    const isLive = messages === liveMessages;
    return [shown, isLive ? shown : visibleRows({ messages: liveMessages, ...present })];
  }, [messages, liveMessages, preparingMessages, answerPreview, previewConversationId]);

  const isLoaded = conversation !== null && conversation.id === conversationId;
  const ofNewChat = conversationId ? null : activeProject?.id;
  const projectId = isLoaded
    ? conversation.project_id
    : (ofNewChat ?? props.projectSurface.projectId ?? null);
  const { pendingTurn, ...preparation } = useLatestUserTurn({
    channel: props.latestUserTurnChannel,
    chat: { conversationId, chatSessionKey, projectId },
    rows: liveRows,
    commandsById: thread.threadStore.state.commandsById,
    isActorBusy: thread.isActorBusy,
  });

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

  const parts = useComposerParts({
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
  const putBackPrompt = usePutBackPrompt({ parts, showError });
  const controller = useRef<ChatController | null>(null);
  const marking = usePageMarking({
    parts,
    ensureConversation: async () => controller.current?.ensureConversation() ?? '',
    showError,
  });
  const modelsArrival = useArrival(parts.areModelsKnown && arePreferencesResolved);
  const notices = useTranscriptNotices(
    conversationId,
    { rows, liveRows },
    context.contextUsage.compactionNoticePending,
  );
  const viewport = useChatViewport({
    conversationId,
    viewportScopeId: viewer.id,
    messages: notices.shownRows,
    isLoadingConversation: thread.isLoading,
    hasCachedConversation: thread.hasCachedConversation,
    isLoadingOlder: thread.isLoadingOlder,
    hasMoreOlder: thread.hasMoreOlder,
    loadOlder: () => void thread.loadOlder(),
  });

  const history = useSearchHistoryWindow({
    conversationId,
    thread: thread.threadStore,
    isEnabled: !thread.isLoading,
    viewport: viewport.viewport,
  });
  const findViewport = useFindViewport(viewport.viewport, viewport.messagesContainerRef, {
    rows,
    liveRows,
    history,
    loadWhole: thread.loadWhole,
  });

  const projectPath = runtime.runsOnThisDevice && activeProject?.path;
  const [sendGate] = useState(() => createSnapshotStore<SendFacts>({}));
  // A page that was left knows nothing new: its prompts find out by themselves.
  useEffect(() => () => sendGate.publish({}), [sendGate]);
  const submission: SubmissionInputs = {
    ...parts.submission,
    putBack: (command) => void putBackPrompt(command),
    checkout: {
      bindingId: props.checkoutBindingId,
      ...(projectPath && {
        refresh: () => refreshProjectCheckout(activeProject.id, projectPath),
      }),
    },
    // A prompt that comes with the window waits for the model that it is meant for.
    async beforeSend() {
      await passGate(sendGate);
      if (conversation?.model_selection) return;
      const arrival = withDeadline(() => modelsArrival, MODELS_PATIENCE_MS, NO_MODELS);
      await arrival.catch(() => {
        // They may still come.
        throw new RuntimeAdmissionError(NO_MODELS);
      });
    },
    showSent({ command_id, metadata }) {
      // An answer that is tried again comes in the place of the one before.
      if (metadata.retry_of_command_id) viewport.viewport.expectAnswer(answerRowId(command_id));
      else viewport.followLatest('send');
    },
    clearFinishedBackgroundTasks: props.clearFinishedBackgroundTasks,
    ...(marking && { cancelAnnotations: () => marking.cancel() }),
    onWorkspaceProvisioningChange: runtime.onWorkspaceProvisioningStateChange,
    ...preparation,
  };
  const chat = useChatController({
    accountId: viewer.id,
    chatSessionKey,
    conversationId,
    projectId,
    sessionId,
    activeConversationIdRef,
    locallyCreatedConversationIdRef,
    thread,
    arePreferencesResolved,
    submission,
    setUIState,
    onContextUsage: context.applyRealtimeContextUsage,
    onDocumentEvent(event) {
      const path = finishedDocument(event);
      if (path) props.fileViewer.openDocument(path);
    },
    onConversationCreated: props.onConversationCreated,
    setupKickoff: props.setupKickoff,
    setupKickoffReady:
      arePreferencesResolved &&
      auto.settled &&
      isLoaded &&
      agent.codingAgentConversationId === conversationId,
    onSetupKickoffHandled: props.onSetupKickoffHandled,
  });
  useLayoutEffect(() => {
    controller.current = chat;
  });

  return {
    thread,
    chat,
    runtime,
    ui,
    liveRows,
    ...notices,
    viewport,
    history,
    findViewport,
    pendingTurn,
    projectId,
    parts,
    marking,
    putBackPrompt,
    showError,
    sessionId,
    sendGate,
  };
}

export type ChatSession = ReturnType<typeof useChatSession>;
