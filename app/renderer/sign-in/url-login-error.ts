import { parseAuthLoginError } from '../../shared/auth-error';
import { formatAuthLoginError } from '../../shared/auth-login-error-message';

/**
 * Returns the error of a failed sign-in. In an ordinary browser, the page's URL contains this error. Returns null if
 * there is none.
 */
export function readUrlLoginError(): string | null {
  const query = new URLSearchParams(window.location.search);
  const code = query.get('auth_error');
  if (!code) return null;
  return formatAuthLoginError(
    parseAuthLoginError({ code, provider: query.get('provider') ?? undefined }),
  );
}
