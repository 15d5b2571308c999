/*
 * Turns login errors into sentences for the user. One function words a failed sign-in; the other
 * words a failed attempt to link a further login method, replaces the texts that would not fit
 * there and passes the remaining codes to the first. Both accept a null error and give it a
 * general failure text, so callers need not check for it.
 */
import type { AuthErrorProvider, AuthLoginError } from './auth-error';
import { DISK_FULL } from './ipc-failure';

export const GENERIC_AUTH_ERROR = 'Sign-in failed. Please try again.';

/**
 * The Record type requires a text for each provider, so a new entry in AUTH_ERROR_PROVIDERS does
 * not compile until its text is added here.
 */
const ACCOUNT_EXISTS: Record<AuthErrorProvider, string> = {
  github:
    'This email was registered with GitHub. Sign in with GitHub, then connect Google in Settings → Account.',
  google:
    'This email was registered with Google. Sign in with Google, then connect GitHub in Settings → Account.',
};

/** Returns the message for a failed sign-in, which is shown in the window and in the browser. */
export function formatAuthLoginError(error: AuthLoginError | null): string {
  switch (error?.code) {
    case 'account_exists':
      return error.provider
        ? ACCOUNT_EXISTS[error.provider]
        : 'An account already uses this email. Sign in with your original login method, then connect the other method in Settings → Account.';
    case 'email_mismatch':
      return 'This login method uses a different email. Choose the email shown in Account settings. To use another email, sign out first; it may create a separate Vostrel account.';
    case 'email_not_verified':
      return 'The provider did not return a verified email. Try a different account.';
    case 'invalid_state':
      return 'Login session expired. Please try again.';
    case 'user_disabled':
      return 'This account has been disabled.';
    case 'auth_cancelled':
      return 'Sign-in was canceled. Try again when you’re ready.';
    case 'disk_full':
      return DISK_FULL;
    case 'key_store_away':
      return 'This computer’s keychain is locked or does not respond. Unlock it, then sign in again.';
    // Reached by auth_failed and by a null error, for which the optional chaining yields
    // undefined.
    default:
      return GENERIC_AUTH_ERROR;
  }
}

/** Returns the message that the settings show when another login method could not be connected. */
export function linkLoginMethodErrorMessage(error: AuthLoginError | null, email: string): string {
  switch (error?.code) {
    case 'email_mismatch':
      return `You’re signed in as ${email || 'the email shown above'}. Choose a login method with the same email. To use a different email, sign out first; it may create a separate Vostrel account.`;
    case 'auth_cancelled':
      return 'Connection canceled. You can try again.';
    // A null error ends up here; in the default branch it would be described as a failed sign-in.
    case undefined:
    case 'auth_failed':
      return 'Could not connect that login method. Please try again.';
    default:
      return formatAuthLoginError(error);
  }
}
