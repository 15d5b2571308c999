import { AiProviderNudge } from '../account/nudges/ai-provider-nudge';
import {
  useConnectProviderNudge,
  useHideConnectProviderNudge,
} from '../account/nudges/use-provider-nudge';
import { useAuth } from '../services/session/auth-provider';
import type { ChatPageProps } from './chat-page-props';
import { useFocusComposerAfterCardCloses } from './use-focus-after-card';

/**
 * Suggests connecting an AI provider before the first prompt of a chat. After that, the sidebar shows this suggestion.
 */
export function MissingProviderNotice({
  isBeforeFirstPrompt,
  isForHost = false,
  onNavigateToSettings,
  focusComposer,
}: Pick<ChatPageProps, 'onNavigateToSettings'> & {
  isBeforeFirstPrompt: boolean;
  /**
   * Whether the chat uses the AI account of the user who hosts the project. The current user then doesn't have to
   * connect an AI provider.
   */
  isForHost?: boolean;
  focusComposer(): void;
}) {
  const { isNeededFirst, isShown, dismiss } = useConnectProviderNudge(useAuth().user?.id ?? '');
  const isShownInChat = isNeededFirst && isBeforeFirstPrompt && !isForHost;
  // Hides the sidebar's provider suggestion if this chat already shows it, or if the chat uses the AI account of the
  // project's host.
  useHideConnectProviderNudge(isShownInChat || isForHost);
  useFocusComposerAfterCardCloses(isShownInChat || isShown, focusComposer);
  if (!isShownInChat) return null;
  return <AiProviderNudge onConnect={() => onNavigateToSettings('api-keys')} onDismiss={dismiss} />;
}
