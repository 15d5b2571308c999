import { AiProviderNudge } from '../account/nudges/ai-provider-nudge';
import { useNudgeLeftToChat, useProviderNudge } from '../account/nudges/use-provider-nudge';
import { useAuth } from '../services/session/auth-provider';
import type { ChatPageProps } from './chat-page-props';
import { useFocusAfterCard } from './use-focus-after-card';

/**
 * Suggests to connect an AI provider before the first prompt of a chat. Later the sidebar does that, except in chats
 * that use the AI of another person.
 */
export function MissingProvider({
  isBeforeFirstPrompt,
  isForHost = false,
  onNavigateToSettings,
  focusComposer,
}: Pick<ChatPageProps, 'onNavigateToSettings'> & {
  isBeforeFirstPrompt: boolean;
  /** Whether the AI of the project's host answers in this chat. */
  isForHost?: boolean;
  focusComposer(): void;
}) {
  const { isNeededFirst, isShown, dismiss } = useProviderNudge(useAuth().user?.id ?? '');
  const isHere = isNeededFirst && isBeforeFirstPrompt && !isForHost;
  useNudgeLeftToChat(isHere || isForHost);
  // Also focuses the composer after the sidebar's suggestion was closed, because nothing next to it is a useful target.
  useFocusAfterCard(isHere || isShown, focusComposer);
  if (!isHere) return null;
  return <AiProviderNudge onConnect={() => onNavigateToSettings('api-keys')} onDismiss={dismiss} />;
}
