import { ThemeRoot } from '../kit';
import { AuthProvider } from '../session/auth-provider';
import { AuthGate } from '../sign-in/auth-gate';
import { SignedInPage } from './signed-in-page';

export function Root() {
  return (
    <ThemeRoot>
      <AuthProvider>
        <AuthGate>
          <SignedInPage />
        </AuthGate>
      </AuthProvider>
    </ThemeRoot>
  );
}
