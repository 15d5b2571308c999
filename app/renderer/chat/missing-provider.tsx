import { AiProviderNudge } from '../account/nudges/ai-provider-nudge';
import { useNudgeLeftToChat, useProviderNudge } from '../account/nudges/use-provider-nudge';
import { useAuth } from '../services/session/auth-provider';
import type { ChatPageProps } from './chat-page-props';
import { useFocusAfterCard } from './use-focus-after-card';

/** Says before the first prompt that no AI would read it. Later the sidebar does, but never to a host's guest. */
export function MissingProvider({
  isBeforeFirstPrompt,
  isForHost = false,
  onNavigateToSettings,
  focusComposer,
}: Pick<ChatPageProps, 'onNavigateToSettings'> & {
  isBeforeFirstPrompt: boolean;
  /** His AI answers here. */
  isForHost?: boolean;
  focusComposer(): void;
}) {
  const { isNeededFirst, isShown, dismiss } = useProviderNudge(useAuth().user?.id ?? '');
  const isHere = isNeededFirst && isBeforeFirstPrompt && !isForHost;
  useNudgeLeftToChat(isHere || isForHost);
  // After the sidebar's card, too: nothing near it is what one would go on with.
  useFocusAfterCard(isHere || isShown, focusComposer);
  if (!isHere) return null;
  return <AiProviderNudge onConnect={() => onNavigateToSettings('api-keys')} onDismiss={dismiss} />;
}
