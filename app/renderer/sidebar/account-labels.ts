/*
 * Derives the account's texts from the user, with a fallback for each except the email, which can
 * be empty.
 */
import type { AuthUser } from '../../shared/channels/auth';
import { getFirstLetters } from '../identity/avatar-colors-and-initials';

export interface AccountLabels {
  compactLabel: string;
  displayName: string;
  email: string;
  initials: string;
}

/** Returns the names and initials to show for the signed-in user. */
export function getAccountLabels(user: AuthUser | null): AccountLabels {
  const email = user?.primary_email ?? '';
  // An empty display name also falls back to the part of the email before the “@”. With no user,
  // the labels become “Account”, “Signed in” and “U”.
  const name = user?.display_name || (email.split('@')[0] ?? '');
  return {
    compactLabel: name || 'Account',
    displayName: name || 'Signed in',
    email,
    initials:
      getFirstLetters(name.split(/\s+/).filter(Boolean)) || email.charAt(0).toUpperCase() || 'U',
  };
}
