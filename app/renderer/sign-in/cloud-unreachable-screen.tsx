/*
 * Tells the user that the cloud service can't be reached and offers to retry the authentication.
 * The component tracks only whether a retry is running; the outcome goes to the auth provider, not
 * to this screen.
 */
import { useState } from 'react';
import { Button, ErrorBanner } from '../kit';
import { useAuth } from '../services/session/auth-provider';
import { LoginLayout } from './login-layout';
import { useOnboardingWindowMode } from './onboarding-window-mode';

export function CloudUnreachableScreen() {
  const { retryAuthentication } = useAuth();
  // While this is true, the button has no click handler, because `aria-disabled` alone wouldn't
  // stop a second retry.
  const [isRetrying, setIsRetrying] = useState(false);
  useOnboardingWindowMode();

  const retry = async () => {
    setIsRetrying(true);
    try {
      await retryAuthentication();
    } catch (error) {
      // The screen itself says that the service cannot be reached.
      console.warn('[auth] retry failed', error);
    } finally {
      // Runs after a failure too, so the button can be used again if the screen is still there.
      setIsRetrying(false);
    }
  };

  return (
    <LoginLayout
      title="Can’t reach the cloud service"
      entries={[
        <ErrorBanner
          key="intact"
          tone="warning"
          className="error-banner--soft"
          title="Your saved session is still intact"
          description="Check the service or your connection, then retry."
        />,
        <Button
          key="retry"
          size="lg"
          className="login-button"
          aria-disabled={isRetrying}
          onClick={isRetrying ? undefined : () => void retry()}
        >
          {isRetrying ? 'Retrying…' : 'Retry'}
        </Button>,
      ]}
    />
  );
}
