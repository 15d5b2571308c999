/*
 * Builds the sign-in page from separate hooks for the provider list, the running sign-in, the
 * diagnostics choice and the light effect. Pressing a provider's button first records the
 * diagnostics choice and then starts the sign-in. If the route has an invite token and the
 * platform offers no `beginLogin`, the page requests no providers and shows a link to the desktop
 * app instead. `LoginLayout` receives the result as a list of entries.
 */
import { type ReactNode, useState } from 'react';
import type { AuthErrorProvider } from '../../shared/auth-error';
import { Button, ErrorBanner, GitHubLogo, GoogleLogo } from '../kit';
import { inviteDeepLinkUrl } from '../services/navigation/invite-deep-link';
import { routeInviteToken } from '../services/navigation/route-history';
import { diagnostics, getSignInApi } from '../services/platform/main-process';
import { useAuth } from '../services/session/auth-provider';
import { platformCapabilities } from '../services/session/platform-capabilities';
import { useSignInThroughBrowser } from './browser-sign-in';
import { DiagnosticsOptInField } from './diagnostics-opt-in-field';
import { LoginLayout } from './login-layout';
import { LoginProviderButton } from './login-provider-button';
import { useLoginProviders } from './login-providers';
import { useLoginSpotlight } from './login-spotlight';
import { useOnboardingWindowMode } from './onboarding-window-mode';
import {
  recordPendingDiagnosticsOptIn,
  updatePendingDiagnosticsOptIn,
} from './pending-diagnostics-opt-in';

/**
 * The buttons appear in this order. Each `provider` is also the name of the field in the loaded
 * list that decides whether its button is offered.
 */
const SIGN_INS: { provider: AuthErrorProvider; label: string; icon: ReactNode }[] = [
  { provider: 'github', label: 'Continue with GitHub', icon: <GitHubLogo size={16} /> },
  { provider: 'google', label: 'Continue with Google', icon: <GoogleLogo size={16} /> },
];

function useDiagnosticsChoice() {
  // Sharing is preselected, but `explicit` stays false until the user touches the field. An
  // earlier refusal is overridden only by an explicit choice.
  const [choice, setChoice] = useState({ share: true, explicit: false });
  return {
    ...choice,
    change(share: boolean) {
      const choice = { share, explicit: true };
      setChoice(choice);
      // The sign-in may already be running with a recorded choice, so that record must change too.
      // Before a sign-in has started, there is no record and this does nothing.
      updatePendingDiagnosticsOptIn(choice);
    },
  };
}

/**
 * Shows one message at most. An error of the sign-in comes first, then the unreachable backend,
 * then the notice, and last the reason for signing in again.
 */
function StatusLine({ error, notice, isUnavailable }: StatusLineProps) {
  const { reauthenticationReason } = useAuth();
  if (error) return <ErrorBanner className="error-banner--soft" title={error} />;
  if (isUnavailable) {
    return (
      <ErrorBanner
        className="error-banner--soft"
        title="Could not reach the auth backend"
        description="Check your connection, then try again."
      />
    );
  }
  const text = notice ?? reauthenticationReason;
  return text && <LoginNote>{text}</LoginNote>;
}

interface StatusLineProps {
  error: string | null;
  notice: string | null;
  isUnavailable: boolean;
}

function LoginNote({ children }: { children: ReactNode }) {
  return (
    <p role="status" className="login__note">
      {children}
    </p>
  );
}

function InviteInDesktop({ token }: { token: string }) {
  return (
    <div className="login__invite">
      <p>
        This collaboration invite needs the Vostrel desktop app. Open it there, then sign in with
        the account you want to use.
      </p>
      <Button asChild size="lg" className="login-button">
        <a href={inviteDeepLinkUrl(token)}>Open Vostrel desktop</a>
      </Button>
    </div>
  );
}

export function LoginPage() {
  // Null stands for an ordinary sign-in here, and it is also what makes `useLoginProviders` send
  // its request below.
  const inviteToken = getSignInApi()?.beginLogin ? null : routeInviteToken();
  // False if the platform has no diagnostics or can't set the consent. The field is then hidden
  // and no choice is recorded.
  const offersDiagnostics = Boolean(diagnostics()?.setConsent);
  const { devSignIn, inPageSignIn } = platformCapabilities().auth;
  const providers = useLoginProviders(inviteToken === null);
  const signIn = useSignInThroughBrowser();
  const optIn = useDiagnosticsChoice();
  const spotlight = useLoginSpotlight();
  useOnboardingWindowMode();

  const start = (provider: AuthErrorProvider) => {
    // Recorded before the sign-in starts, because the choice is applied later from the storage.
    // The default is recorded as well, with `explicit` false.
    if (offersDiagnostics) recordPendingDiagnosticsOptIn(optIn.share, optIn.explicit);
    void signIn.start(provider);
  };
  const offered = SIGN_INS.filter(({ provider }) => providers[provider]);
  // Whether to say that no sign-in provider is available. A page that opens an invitation doesn't need a provider.
  const hasNoProvider =
    !inviteToken && providers.isLoaded && !providers.isUnavailable && offered.length === 0;

  // `LoginColumn` shows four entries and ignores further ones. With both providers, there are the
  // status, two buttons and the empty place of the note: 1 + 2 + 1 = 4. With an invitation, no
  // provider is offered, which makes 1 + 1 + 1 = 3.
  return (
    <LoginLayout
      title={inviteToken ? 'Open shared conversation in Vostrel' : 'Login to your account'}
      hasEntranceAnimation
      onPointerMove={spotlight.moveSpotlight}
      onPointerLeave={spotlight.resetSpotlight}
      entries={[
        <>
          <StatusLine {...signIn} isUnavailable={providers.isUnavailable} />
          {devSignIn}
        </>,
        ...(inviteToken ? [<InviteInDesktop key="invite" token={inviteToken} />] : []),
        ...offered.map(({ provider, label, icon }) => (
          <LoginProviderButton
            key={provider}
            label={label}
            icon={icon}
            disabled={signIn.startingProvider !== null}
            loading={signIn.startingProvider === provider}
            loadingLabel={inPageSignIn?.busyLabel}
            onClick={() => start(provider)}
          />
        )),
        hasNoProvider && (
          <LoginNote key="none">
            No OAuth providers are configured. Set GOOGLE_OAUTH_CLIENT_ID or GITHUB_OAUTH_CLIENT_ID
            in the backend <code>.env</code> and restart.
          </LoginNote>
        ),
      ]}
      footer={
        offersDiagnostics && <DiagnosticsOptInField checked={optIn.share} onChange={optIn.change} />
      }
    />
  );
}
