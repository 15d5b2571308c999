import type { AuthUser } from '../../shared/channels/auth';

export interface AccountLabels {
  compactLabel: string;
  displayName: string;
  email: string;
  initials: string;
}

const initialsOfWords = (name: string) =>
  name
    .split(/\s+/)
    .filter(Boolean)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join('');

/** How the signed-in user is called. */
export function accountLabels(user: AuthUser | null): AccountLabels {
  const email = user?.primary_email ?? '';
  const name = user?.display_name || (email.split('@')[0] ?? '');
  return {
    compactLabel: name || 'Account',
    displayName: name || 'Signed in',
    email,
    initials: initialsOfWords(name) || email.charAt(0).toUpperCase() || 'U',
  };
}
