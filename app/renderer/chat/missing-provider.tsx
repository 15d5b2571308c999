import { AiProviderNudge } from '../account/nudges/ai-provider-nudge';
import { useNudgeInChat, useProviderNudge } from '../account/nudges/use-provider-nudge';
import type { ChatPageProps } from '../regions';
import { useAuth } from '../services/session/auth-provider';
import { useFocusAfterCard } from './use-focus-after-card';

/** Says before the first prompt that no AI would read it. */
export function MissingProvider({
  onNavigateToSettings,
  focusComposer,
}: Pick<ChatPageProps, 'onNavigateToSettings'> & { focusComposer(): void }) {
  const { isNeededFirst, dismiss } = useProviderNudge(useAuth().user?.id ?? '');
  useNudgeInChat(isNeededFirst);
  useFocusAfterCard(isNeededFirst, focusComposer);
  if (!isNeededFirst) return null;
  return <AiProviderNudge onConnect={() => onNavigateToSettings('api-keys')} onDismiss={dismiss} />;
}
