import { hasText } from '../../../base/common/non-empty-text';
import type { GitIdentity } from '../../features/project-source/main/publishing/commit';
import type { AuthUser } from '../../shared/channels/auth';

// biome-ignore lint/suspicious/noControlCharactersInRegex: git takes none of these.
const FORBIDDEN = /[<>\x00-\x1f\x7f]/g;
const plain = (text: string | null | undefined) => text?.replace(FORBIDDEN, '').trim() ?? '';

/** Who commits where git does not know its user; null when the account does not say, either. */
export function gitIdentityOf(user: AuthUser | null): GitIdentity | null {
  const email = plain(user?.primary_email);
  const name = plain(user?.display_name) || email.replace(/@.*/, '');
  return hasText(name) && hasText(email) ? { name, email } : null;
}
