import { useEffect } from 'react';
import type { PromptLinkPayload } from '../../../shared/channels/auth';
import { navigateTo } from '../navigation/route-history';
import { desktopAuth } from '../platform/main-process';

const openInvite = (token: string) => navigateTo(`/invite/${encodeURIComponent(token)}`);

const openPrompt = ({ conversationId, promptId }: PromptLinkPayload) =>
  navigateTo(`/chat/${encodeURIComponent(conversationId)}?prompt=${encodeURIComponent(promptId)}`);

const ignoreFailure = () => {};

/**
 * Follows the links that other programs open with the application. The main process keeps a link
 * until it hears that the page has taken it.
 */
export function useDesktopLinks(): void {
  useEffect(() => {
    const auth = desktopAuth();
    if (!auth) return;
    const stopInvites = auth.onInviteLink(({ token }) => {
      openInvite(token);
      auth.consumePendingInviteLink(token).catch(ignoreFailure);
    });
    const stopPrompts = auth.onPromptLink((link) => {
      openPrompt(link);
      auth.consumePendingPromptLink(link).catch(ignoreFailure);
    });
    // Once asked for, a link is ours: it is followed even if this page is on its way out.
    auth.consumePendingInviteLink().then((token) => {
      if (token) openInvite(token);
    }, ignoreFailure);
    auth.consumePendingPromptLink().then((link) => {
      if (link) openPrompt(link);
    }, ignoreFailure);
    return () => {
      stopInvites();
      stopPrompts();
    };
  }, []);
}
