import { useState } from 'react';
import { Button, ErrorBanner } from '../kit';
import { useAuth } from '../session/auth-provider';
import './signed-in-page.css';

export function SignedInPage() {
  const { user, logout } = useAuth();
  const [isSigningOut, setIsSigningOut] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const signOut = async () => {
    setIsSigningOut(true);
    setError(null);
    try {
      await logout();
    } catch (cause) {
      setError(cause instanceof Error ? cause.message : 'Could not sign out. Please try again.');
      setIsSigningOut(false);
    }
  };

  return (
    <main className="signed-in">
      <header className="signed-in__header">
        <div>
          <h1>Vostrel</h1>
          <p className="signed-in__user">
            Signed in as {user?.display_name || user?.primary_email || 'you'}
          </p>
        </div>
        <Button variant="outline" disabled={isSigningOut} onClick={() => void signOut()}>
          {isSigningOut ? 'Signing out…' : 'Sign out'}
        </Button>
      </header>
      {error && <ErrorBanner title={error} />}
    </main>
  );
}
