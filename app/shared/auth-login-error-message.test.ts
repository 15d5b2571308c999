/*
 * Checks the messages for failed sign-in and linking: the table covers the errors whose wording is
 * specific to linking, and the last test covers one that linking takes over from sign-in
 * unchanged.
 */
import { expect, it } from 'vitest';
import type { AuthLoginError } from './auth-error';
import { formatAuthLoginError, linkLoginMethodErrorMessage } from './auth-login-error-message';

const EMAIL = 'ada@example.com';

it.each<[AuthLoginError | null, string, RegExp]>([
  [{ code: 'email_mismatch' }, EMAIL, /^You’re signed in as ada@example\.com\. Choose/],
  [{ code: 'email_mismatch' }, '', /^You’re signed in as the email shown above\. Choose/],
  [{ code: 'auth_cancelled' }, EMAIL, /^Connection canceled/],
  [{ code: 'auth_failed' }, EMAIL, /^Could not connect that login method/],
  [null, EMAIL, /^Could not connect that login method/],
])(
  'describes the error %j for the email "%s" when a login method could not be connected',
  (error, email, sentence) => {
    expect(linkLoginMethodErrorMessage(error, email)).toMatch(sentence);
  },
);

it('signing in and linking a login method show the same error if an account with the same email address already exists', () => {
  for (const provider of ['github', 'google', undefined] as const) {
    // Spreading undefined adds nothing, so the third round has no provider key and reaches the
    // message that names no provider.
    const error: AuthLoginError = { code: 'account_exists', ...(provider && { provider }) };
    expect(linkLoginMethodErrorMessage(error, EMAIL)).toBe(formatAuthLoginError(error));
  }
});
