import { hasText } from '../../../base/common/non-empty-text';
import { readGitHubOrigin } from '../../../base/node/github-repository-name';
import type { GitIdentity } from '../../features/project-source/main/publishing/commit';
import type { AuthUser } from '../../shared/channels/auth';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { GitHub } from './github';

// biome-ignore lint/suspicious/noControlCharactersInRegex: git takes none of these.
const FORBIDDEN = /[<>\x00-\x1f\x7f]/g;
const plain = (text: string | null | undefined) => text?.replace(FORBIDDEN, '').trim() ?? '';

/** Null when the account does not say. */
function identityOf(user: AuthUser | null): GitIdentity | null {
  const email = plain(user?.primary_email);
  const name = plain(user?.display_name) || email.replace(/@.*/, '');
  return hasText(name) && hasText(email) ? { name, email } : null;
}

/**
 * Who commits where git does not know its user. What goes to GitHub is the account's there, whose address
 * tells nobody where the user lives: GitHub can refuse commits with another one.
 */
export const createCommitIdentity =
  ({
    github,
    sessionSupervisor,
  }: {
    github: GitHub;
    sessionSupervisor: DesktopSessionSupervisor;
  }) =>
  async (checkout: string): Promise<GitIdentity | null> => {
    const account = (await readGitHubOrigin(checkout)).repository
      ? await github.integration.commandCredential({ purpose: 'identity' }).catch(() => null)
      : null;
    return account?.identity ?? identityOf(sessionSupervisor.getSnapshot().user);
  };
