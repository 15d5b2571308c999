import { useEffect } from 'react';
import type { PromptLinkPayload } from '../../../shared/channels/auth';
import { navigateTo } from '../navigation/route-history';
import { getSignInApi } from '../platform/main-process';

const openInvite = (token: string) => navigateTo(`/invite/${encodeURIComponent(token)}`);

const openPrompt = ({ conversationId, promptId }: PromptLinkPayload) =>
  navigateTo(`/chat/${encodeURIComponent(conversationId)}?prompt=${encodeURIComponent(promptId)}`);

const ignoreFailure = () => {};

/**
 * Opens invitations and prompts after the user has clicked a link to them in another program. The main process keeps
 * such a link until this window has confirmed it, so that no link is lost while the page is loading.
 */
export function useDeepLinkNavigation(): void {
  useEffect(() => {
    const auth = getSignInApi();
    if (!auth) return;
    const stopInvites = auth.onInviteLink(({ token }) => {
      openInvite(token);
      auth.consumePendingInviteLink(token).catch(ignoreFailure);
    });
    const stopPrompts = auth.onPromptLink((link) => {
      openPrompt(link);
      auth.consumePendingPromptLink(link).catch(ignoreFailure);
    });
    // Must open the invitation even after an unmount, because `consumePendingInviteLink` has deleted the stored link.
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
