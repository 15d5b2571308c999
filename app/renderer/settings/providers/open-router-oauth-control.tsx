/*
 * Connects the shared sign-in hook to the OpenRouter requests and shows the state as one settings
 * row. The options contain neither retry delays nor a listener, so a failed status read isn't
 * repeated automatically. The row's fix action checks the connection again instead of starting a
 * new sign-in.
 */
import type { OpenRouterOAuthStatus } from '../../../shared/channels/credentials';
import { OpenRouterLogo } from '../../kit';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import type { ProviderSignInOptions, SignInRequests } from './provider-sign-in';
import { ProviderSignInRow } from './sign-in-row';
import { createOpenRouterRowView } from './sign-in-row-views';
import { useProviderSignIn } from './use-provider-sign-in';

const CANCELLED = 'OpenRouter connection was canceled. Please try again.';

const OPENROUTER: ProviderSignInOptions = {
  name: 'OpenRouter OAuth',
  cancelled: CANCELLED,
  describeFailure(step, failure) {
    // Returns before the failure is examined, so a failed check gives the same message whatever
    // the cause.
    if (step === 'recheck') return 'Could not check OpenRouter credits. Please try again.';
    const fallback =
      step === 'disconnect' ? 'Could not disconnect OpenRouter.' : 'Could not connect OpenRouter.';
    const message = getFailureMessage(failure, fallback);
    // A canceled sign-in can arrive as an ordinary failure, so the message text decides. For
    // example, "Window closed" is replaced by the notice that also appears when the user cancels
    // with the button.
    return /cancel|closed|abort/i.test(message) ? CANCELLED : message;
  },
};

interface OpenRouterOAuthControlProps {
  onCredentialStateChanged(): Promise<unknown>;
}

function OpenRouterRow({
  requests,
  onCredentialStateChanged,
}: OpenRouterOAuthControlProps & { requests: SignInRequests<OpenRouterOAuthStatus> }) {
  const { signIn, state } = useProviderSignIn(requests, OPENROUTER, onCredentialStateChanged);
  return (
    <ProviderSignInRow
      mark={<OpenRouterLogo size={20} />}
      title="OpenRouter"
      view={createOpenRouterRowView(state)}
      onAction={signIn.toggle}
      onFixError={signIn.recheck}
    />
  );
}

/** Lets the user connect an OpenRouter account. Renders nothing if the window has no access to this computer. */
export function OpenRouterOAuthControl(props: OpenRouterOAuthControlProps) {
  // The row and its hook are mounted only with requests to work on, so they need no check for
  // null.
  const requests = platformCapabilities().credentials.openRouterOAuth();
  return requests ? <OpenRouterRow requests={requests} {...props} /> : null;
}
