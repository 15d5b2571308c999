/*
 * Builds everything a chat page shows of its conversation by chaining hooks over one thread
 * object. A cached projection, if there is one, seeds the thread state, then the loader feeds
 * newer projections into it, and the rows, queue, plan and control flags are derived from the
 * resulting state during each render. Answer text that arrives ahead of its row is kept apart as a
 * preview and settled once the rows or a finished command make it unnecessary. The map of plan
 * origins is shared, because the loader's callback writes into the same object that is returned to
 * the page. The order of the hooks matters, since restoring pending prompts relies on the loader's
 * layout effect having run.
 */
import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import type { ActorProjection } from '../../services/cloud/actors/actor-records';
import { setSearchTarget } from '../../services/navigation/search-target';
import { isTerminalCommandState, requestTurnIdOf } from '../actor/actor-command';
import { hasAnswerText } from '../rows/apply-answer-preview';
import { listPromptsInRow } from '../rows/steering-prompts';
import { useAnswerPreview } from '../rows/use-answer-preview';
import { useConversationBootstrapCache } from './bootstrap-cache';
import type { ChatThread } from './chat-thread';
import { restorePendingPrompts } from './conversation-thread';
import { useAuthorResolver, type Viewer } from './find-prompt-author';
import { usePendingSubmissions } from './pending-submissions';
import { listQueuedMessageViews } from './queued-message';
import { resolveStoppableCommandId } from './stoppable-command';
import { extractTodoPlan, getTodoListRevisionIds } from './todo-plan';
import { useConversationLoader } from './use-conversation-loader';
import { useConversationThreadState } from './use-conversation-thread-state';

interface ChatThreadInputs {
  conversationId: string | null;
  /** Changes when the page begins a new chat. */
  chatSessionKey: string;
  /** The ID of the conversation that was created for this page, even if the page's URL doesn't contain it yet. */
  locallyCreatedConversationIdRef: RefObject<string | null>;
  viewer: Viewer;
}

/** For each plan revision, returns whether it existed before the chat was opened. */
function usePlanProvenance(chatSessionKey: string, opened: ActorProjection | undefined) {
  // Revisions in the projection that was cached at opening count as history. Without such a
  // projection the map starts empty, and the loader's callback fills it.
  const begin = () => ({
    chatSessionKey,
    plans: new Map<string, 'history' | 'live'>(
      opened && getTodoListRevisionIds(opened).map((key) => [key, 'history']),
    ),
  });
  const [provenance, setHeld] = useState(begin);
  // Setting state during rendering makes React repeat this render at once, so the old chat's map
  // isn't committed under the new key. The comparison of keys stops the repetition.
  if (provenance.chatSessionKey !== chatSessionKey) setHeld(begin());
  return provenance.plans;
}

/** Returns everything that a chat page shows of its conversation, with the functions that handle its events. */
export function useChatThread({
  conversationId,
  chatSessionKey,
  locallyCreatedConversationIdRef,
  viewer,
}: ChatThreadInputs): ChatThread {
  const bootstrapCache = useConversationBootstrapCache();
  // Read only on the first render. If the ID changes later, this value stays the same, and the
  // loader brings in the other conversation.
  const [bootstrap] = useState(() => bootstrapCache.get(conversationId));
  const pending = usePendingSubmissions(conversationId);
  const { thread, threadStore } = useConversationThreadState(
    conversationId,
    bootstrap?.projection ?? null,
    pending,
    { onLocalCommand: (id) => setSearchTarget(id, null) },
  );
  const { state, messages, liveMessages } = threadStore;
  const { preview, suppressed, settleAnswer, clearAnswerPreview, ...answer } =
    useAnswerPreview(conversationId);
  const planProvenance = usePlanProvenance(chatSessionKey, bootstrap?.projection);
  const loaded = useConversationLoader(
    conversationId,
    { thread, state },
    bootstrapCache,
    (projection, source) => {
      answer.onOpeningProjection(projection);
      for (const key of getTodoListRevisionIds(projection)) {
        // The first source recorded for a revision wins. A revision that was loaded as 'history'
        // and arrives again with a 'live' projection therefore stays 'history'. The map is changed
        // in place, which causes no render by itself.
        if (!planProvenance.has(key)) planProvenance.set(key, source);
      }
    },
  );
  // Must come after `useConversationLoader`, because the layout effect of that hook may reset the thread.
  useLayoutEffect(() => restorePendingPrompts(thread, pending), [thread, pending]);
  const { isShared, resolveAuthor } = useAuthorResolver(loaded.conversation, viewer);

  // While a new chat's URL has no ID yet, the ref supplies the ID of the created conversation.
  // Without it, the effect below would clear the first answer's preview as belonging to another
  // conversation.
  const previewConversationId = conversationId ?? locallyCreatedConversationIdRef.current;
  useEffect(() => {
    for (const message of [preview, suppressed]) {
      if (!message) continue;
      // A preview that belongs to another conversation clears the preview state at once, without
      // checking the second message.
      if (message.conversationId !== previewConversationId) {
        clearAnswerPreview();
        return;
      }
      const row = liveMessages.find(
        (shown) => shown.type === 'ai' && shown.messageId === message.messageId,
      );
      // A row that is still streaming without text can't replace the preview yet, so settling then
      // would make visible text disappear. Once the row has text, or has stopped streaming even
      // without any, the message is settled.
      if (row?.type === 'ai' && (!row.isStreaming || hasAnswerText(row))) settleAnswer(message);
    }
  }, [liveMessages, preview, suppressed, previewConversationId, settleAnswer, clearAnswerPreview]);

  const { control } = state;
  const active = state.commandsById.get(control?.active_command_id ?? '');
  const activeAssistantMessageId = active?.assistantMessageId || null;
  const stoppableCommandId = resolveStoppableCommandId(state, liveMessages);
  // A blocked turn counts as open too. Queued commands alone also make the actor busy: with one
  // pending ID and nothing to stop, `isActorBusy` is true while `isActorActive` is false.
  const isTurnOpen = control !== null && ['running', 'stopping', 'blocked'].includes(control.phase);
  const hasQueuedCommands = control !== null && control.pending_command_ids.length > 0;

  // Whether the chat contains prompts of other people. It then counts as shared, even if these people have left it.
  const hasPromptOfOthers = messages
    .flatMap(listPromptsInRow)
    .some(({ authorId }) => authorId && authorId !== viewer.id);

  return {
    ...loaded,
    bootstrapCache,
    hasCachedConversation: bootstrap !== null,
    threadStore,
    messages,
    liveMessages,
    queuedMessages: listQueuedMessageViews(
      threadStore.queuedCommands,
      state,
      loaded.conversation?.status === 'archived',
    ),
    plan: extractTodoPlan(liveMessages, active ? requestTurnIdOf(active) : null),
    planProvenance,
    actorControl: control,
    activeAssistantMessageId,
    stoppableCommandId,
    isActorBusy: isTurnOpen || hasQueuedCommands,
    isActorActive: stoppableCommandId !== null,
    previewConversationId,
    answerPreview: preview,
    onAnswerDelta: answer.onAnswerDelta,
    onAnswerReplace: answer.onAnswerReplace,
    // Resets for a conversation other than the previewed one are ignored, so a late event can't
    // discard the current answer's text.
    onAnswerReset(id) {
      if (id === previewConversationId) answer.onAnswerReset(id, activeAssistantMessageId);
    },
    onLocalCommand: answer.onLocalCommand,
    // Settles previewed answers whose command has reached a terminal state, then passes the
    // projection on. Unlike the effect above, this needs no row, so a preview also ends if its
    // command finishes without one. Commands whose message is neither previewed nor suppressed are
    // skipped.
    receiveLiveProjection(projection) {
      const shown = [preview?.messageId, suppressed?.messageId];
      for (const { assistant_message_id: messageId, state: reached } of projection.commands) {
        if (!shown.includes(messageId) || !isTerminalCommandState(reached)) continue;
        settleAnswer({ conversationId: projection.conversation_id, messageId });
      }
      loaded.receiveProjection(projection);
    },
    isSharedChat: isShared || hasPromptOfOthers,
    resolveQueuedAuthor: resolveAuthor,
  };
}
