/*
 * Tells the user that the saved sign-in couldn't be checked, and lets them try again. The
 * authentication state decides which of two explanations appears, and the button calls
 * `retryAuthentication`. After a success, the screen only ends its waiting state and doesn't open
 * another page itself.
 */
import { useState } from 'react';
import { Button, ErrorBanner } from '../kit';
import { useAuth } from '../services/session/auth-provider';
import { LoginLayout } from './login-layout';
import { useOnboardingWindowMode } from './onboarding-window-mode';

const SERVICE_AWAY = {
  title: 'Can’t reach the cloud service',
  description: 'Check the service or your connection, then retry.',
};
const KEY_STORE_AWAY = {
  title: 'Can’t read your saved sign-in',
  description: 'This computer’s keychain is locked or does not respond. Unlock it, then retry.',
};

/**
 * Shown if it can't be determined whether the user is signed in, because the service or the key store is unavailable.
 */
export function SessionUnavailableScreen() {
  const { retryAuthentication, isKeyStoreAway } = useAuth();
  // Read on each render, so the text changes if a retry fails for the other reason.
  const { title, description } = isKeyStoreAway ? KEY_STORE_AWAY : SERVICE_AWAY;
  const [isRetrying, setIsRetrying] = useState(false);
  useOnboardingWindowMode();

  // While this runs, the button has no click handler, so a second press doesn't start another
  // attempt. It also catches the error, because its caller doesn't wait for it.
  const retry = async () => {
    setIsRetrying(true);
    try {
      await retryAuthentication();
    } catch (error) {
      // Only logs the error, because the screen already shows what is unavailable.
      console.warn('[auth] retry failed', error);
    } finally {
      setIsRetrying(false);
    }
  };

  return (
    <LoginLayout
      title={title}
      entries={[
        <ErrorBanner
          key="intact"
          tone="warning"
          className="error-banner--soft"
          title="Your saved session is still intact"
          description={description}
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
