import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { SearchWindow } from '../../conversation/actor/actor-state';
import { listPromptsInRow } from '../../conversation/rows/steering-prompts';
import type { TranscriptRow } from '../../conversation/rows/transcript-row';
import type { ConversationThreadStore } from '../../conversation/thread/chat-thread';
import { searchRequests } from '../../services/cloud/conversations/search-requests';
import { parseAppRoute } from '../../services/navigation/app-route';
import {
  currentRoutePath,
  navigateTo,
  readRoutePromptId,
  subscribeToNavigation,
} from '../../services/navigation/route-history';
import {
  getSearchTarget,
  setSearchTarget,
  useSearchTarget,
} from '../../services/navigation/search-target';
import type { ChatViewport } from './chat-viewport';

const AROUND_TARGET = [20, 20] as const;
const PAGE = 40;
/** How long a search result is highlighted. */
export const HIGHLIGHT_MS = 2500;

interface Highlight {
  messageId: string;
}

interface FoundText {
  messageId: string;
  text: string;
}

interface HistoryState {
  loading: boolean;
  error: string | null;
  highlight: Highlight | null;
  foundText: FoundText | null;
}

const LIVE: HistoryState = { loading: false, error: null, highlight: null, foundText: null };

export interface SearchHistory extends Pick<HistoryState, 'loading' | 'error'> {
  window: SearchWindow | null;
  /** The key of the row or prompt that is highlighted for a moment. */
  targetKey: string | null;
  /** The text that was found by the search, and the key of the row or prompt that contains it. */
  passage: { key: string; text: string } | null;
  latest(): void;
  /** Replaces the older messages on the screen with the latest ones, and scrolls to the row with this key. */
  leaveFor(rowKey: string): void;
  older(): void;
  newer(): void;
}

/**
 * Returns the key of the row that contains this message. If the message is a prompt inside an answer's row, returns the
 * key of the prompt instead.
 */
const findKeyOfMessage = (rows: readonly TranscriptRow[], id: string) =>
  rows
    .flatMap((row) => (row.type === 'ai' ? [row, ...listPromptsInRow(row)] : listPromptsInRow(row)))
    .find((row) => row.messageId === id || (row.type === 'user' && row.clientMessageId === id))
    ?.rowId;

/**
 * If the window's URL links to a prompt, scrolls to that prompt and highlights it, as for a search result. Returns a
 * function that removes the prompt from the URL.
 */
function useRouteTarget(conversationId: string | null) {
  const promptIdInUrl = useRef<string | null>(null);
  useEffect(() => {
    if (!conversationId) return;
    const followRoute = () => {
      const isThisConversation =
        parseAppRoute(currentRoutePath()).conversationId === conversationId;
      const promptId = isThisConversation ? readRoutePromptId(conversationId) : null;
      const previousPromptId = promptIdInUrl.current;
      promptIdInUrl.current = promptId;

      const searchTarget = getSearchTarget();
      const isSearchTarget = (id: string) =>
        searchTarget?.conversationId === conversationId && searchTarget.messageId === id;
      if (promptId) {
        const isNew = promptId !== previousPromptId;
        if (isNew || !isSearchTarget(promptId)) setSearchTarget(conversationId, promptId);
      } else if (previousPromptId && isSearchTarget(previousPromptId)) {
        // Stops highlighting the prompt, because it is no longer in the URL and the user hasn't chosen another search
        // result.
        setSearchTarget(conversationId, null);
      }
    };
    followRoute();
    return subscribeToNavigation(followRoute);
  }, [conversationId]);
  return useCallback(() => {
    if (!promptIdInUrl.current || !conversationId) return;
    promptIdInUrl.current = null;
    navigateTo(`/chat/${encodeURIComponent(conversationId)}`);
  }, [conversationId]);
}

/** Shows the part of a conversation around the message that a search result or a link names. */
export function useSearchHistoryWindow({
  conversationId,
  thread,
  isEnabled,
  viewport: { followLatest, navigateToSection, expectSection },
}: {
  conversationId: string | null;
  thread: Pick<ConversationThreadStore, 'messages' | 'applySearchWindow' | 'exitSearchWindow'> & {
    state: { searchWindow: SearchWindow | null };
  };
  isEnabled: boolean;
  viewport: Pick<ChatViewport, 'followLatest' | 'navigateToSection' | 'expectSection'>;
}): SearchHistory {
  const [{ loading, error, highlight, foundText }, setHistory] = useState(LIVE);
  /** The latest request. Responses to earlier ones are ignored. */
  const request = useRef<AbortController>(null);
  const target = useSearchTarget(conversationId);
  const leaveRouteTarget = useRouteTarget(conversationId);
  const { applySearchWindow, exitSearchWindow, messages } = thread;
  const { searchWindow } = thread.state;

  const cancel = useCallback(() => {
    request.current?.abort();
    request.current = null;
    setHistory((history) => (history.loading ? { ...history, loading: false } : history));
  }, []);

  const load = useCallback(
    async (
      messageId: string | null | undefined,
      before: number,
      after: number,
      text: string | null = null,
    ) => {
      if (!conversationId || !messageId) return;
      request.current?.abort();
      const controller = new AbortController();
      request.current = controller;
      setHistory((history) => ({ ...history, loading: true, error: null }));
      try {
        const { signal } = controller;
        const { getMessagesAround } = searchRequests;
        const answer = await getMessagesAround(conversationId, messageId, before, after, signal);
        if (request.current !== controller) return;
        applySearchWindow(answer as unknown as SearchWindow);
        const foundText = text ? { messageId, text } : null;
        setHistory({ loading: false, error: null, highlight: { messageId }, foundText });
      } catch {
        if (request.current !== controller) return;
        const error = 'This message is no longer available.';
        setHistory((history) => ({ ...history, loading: false, error }));
      }
    },
    [conversationId, applySearchWindow],
  );

  const leave = useCallback(() => {
    cancel();
    exitSearchWindow();
    setHistory(LIVE);
  }, [cancel, exitSearchWindow]);

  useEffect(() => {
    if (!isEnabled || !target) return;
    void load(target.messageId, ...AROUND_TARGET, target.text);
    return cancel;
  }, [isEnabled, target, load, cancel]);

  const hasTarget = target !== null;
  useEffect(() => {
    if (hasTarget) return leave;
  }, [hasTarget, leave]);

  const targetKey = (highlight && findKeyOfMessage(messages, highlight.messageId)) ?? null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must also scroll when the same message is requested again
  useEffect(() => {
    if (targetKey) navigateToSection(targetKey);
  }, [targetKey, highlight, navigateToSection]);
  useEffect(() => {
    if (!highlight) return;
    const timer = setTimeout(
      () => setHistory((history) => ({ ...history, highlight: null })),
      HIGHLIGHT_MS,
    );
    return () => clearTimeout(timer);
  }, [highlight]);

  const passageKey = foundText && findKeyOfMessage(messages, foundText.messageId);
  const passage = useMemo(
    () => (foundText && passageKey ? { key: passageKey, text: foundText.text } : null),
    [foundText, passageKey],
  );

  const returnToPresent = () => {
    leaveRouteTarget();
    if (conversationId) setSearchTarget(conversationId, null);
    leave();
  };

  const commands = searchWindow?.projection.commands ?? [];
  return {
    window: searchWindow,
    loading,
    error,
    targetKey,
    passage,
    latest() {
      returnToPresent();
      followLatest();
    },
    leaveFor(rowKey) {
      returnToPresent();
      expectSection(rowKey);
    },
    older() {
      const first = commands[0];
      void load(first?.user_message_id || first?.assistant_message_id, PAGE, 0);
    },
    newer() {
      const last = commands.at(-1);
      void load(last?.assistant_message_id || last?.user_message_id, 0, PAGE);
    },
  };
}
