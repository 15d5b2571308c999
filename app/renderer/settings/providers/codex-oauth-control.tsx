/*
 * Turns a reconnect request or the user's clicks into sign-in operations and shows the resulting
 * state as one settings row. Session changes and a connecting runtime trigger a new status read,
 * so the row also follows changes made elsewhere. The hooks are in an inner component that is
 * mounted only if the Codex requests are available.
 */
import { useEffect, useRef } from 'react';
import { CleanUps } from '../../../../base/common/clean-ups';
import type { CodexOAuthStatus } from '../../../shared/channels/credentials';
import { OpenAILogo } from '../../kit';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { onRuntimeConnected } from '../../services/platform/main-process';
import { onSessionChanged } from '../../services/session/on-session-changed';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import type { ReconnectRequest } from '../settings-page-props';
import type { ProviderSignInOptions, SignInRequests } from './provider-sign-in';
import { ProviderSignInRow } from './sign-in-row';
import { createChatGptRowView } from './sign-in-row-views';
import { useProviderSignIn } from './use-provider-sign-in';

const FALLBACKS = {
  connect: 'Could not sign in with ChatGPT.',
  disconnect: 'Could not disconnect Codex.',
  finish: 'Could not finish ChatGPT sign-in.',
};

const CHATGPT: ProviderSignInOptions = {
  name: 'Codex OAuth',
  cancelled: 'ChatGPT connection was canceled. Please try again.',
  // A failed recheck has no fallback text of its own and shares the one for an unfinished sign-in:
  // "recheck" is looked up as "finish", while "connect" stays "connect".
  describeFailure: (step, failure) =>
    getFailureMessage(failure, FALLBACKS[step === 'recheck' ? 'finish' : step]),
  retryDelays: [250, 500],
  // The caller gets a single function to stop listening, so both subscriptions are collected and
  // ended together.
  listen(read) {
    const cleanUps = new CleanUps();
    cleanUps.add(onSessionChanged(read), onRuntimeConnected(read));
    return cleanUps.run;
  },
};

interface CodexOAuthControlProps {
  /**
   * Whether the user can connect a new ChatGPT account. An account that is already connected is shown even if this is
   * false.
   */
  isOffered: boolean;
  onCredentialStateChanged(): Promise<unknown>;
  reconnectRequest: ReconnectRequest | null;
}

function ChatGptRow({
  requests,
  isOffered,
  onCredentialStateChanged,
  reconnectRequest,
}: CodexOAuthControlProps & { requests: SignInRequests<CodexOAuthStatus> }) {
  const { signIn, state } = useProviderSignIn(requests, CHATGPT, onCredentialStateChanged);
  const { connect, read, toggle } = signIn;
  const handledRequest = useRef<number>(null);

  useEffect(() => {
    if (!reconnectRequest || reconnectRequest.id === handledRequest.current) return;
    // The id is stored before anything else happens, so if the effect runs again with the same
    // request, it does nothing. A request with a different id starts another sign-in.
    handledRequest.current = reconnectRequest.id;
    reconnectRequest.onHandled();
    void connect();
  }, [reconnectRequest, connect]);

  // Must stay below the hooks, which React needs to run in the same order in every render. While
  // the status is still null, the row is hidden unless new accounts are offered.
  if (!isOffered && !state.status?.connected) return null;
  const view = createChatGptRowView(state);
  return (
    <ProviderSignInRow
      mark={<OpenAILogo size={20} />}
      title="ChatGPT"
      view={view}
      isLocked={state.busy === 'disconnect'}
      onAction={view.action === 'Retry' ? read : toggle}
      onFixError={connect}
    />
  );
}

/** Lets the user connect a ChatGPT account. Renders nothing if the window has no access to this computer. */
export function CodexOAuthControl(props: CodexOAuthControlProps) {
  const requests = platformCapabilities().credentials.codexOAuth();
  return requests ? <ChatGptRow requests={requests} {...props} /> : null;
}
