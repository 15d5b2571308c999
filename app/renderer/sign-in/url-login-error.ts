import { parseAuthLoginError } from '../../shared/auth-error';
import { formatAuthLoginError } from '../../shared/auth-login-error-message';

/** What went wrong in the sign-in that an ordinary browser has just come back from. */
export function readUrlLoginError(): string | null {
  const query = new URLSearchParams(window.location.search);
  const code = query.get('auth_error');
  if (!code) return null;
  return formatAuthLoginError(
    parseAuthLoginError({ code, provider: query.get('provider') ?? undefined }),
  );
}
