import { hasText } from '../../../base/common/non-empty-text';
import { readGitHubOrigin } from '../../../base/node/github-repository-name';
import type { GitIdentity } from '../../features/project-source/main/publishing/commit';
import type { AuthUser } from '../../shared/channels/auth';
import type { DesktopSessionSupervisor } from '../session/desktop-session-supervisor';
import type { GitHub } from './github';

// biome-ignore lint/suspicious/noControlCharactersInRegex: git allows no control characters in an author's name
const FORBIDDEN_CHARACTERS = /[<>\x00-\x1f\x7f]/g;
const removeForbiddenCharacters = (text: string | null | undefined) =>
  text?.replace(FORBIDDEN_CHARACTERS, '').trim() ?? '';

/** Returns the user's name and email address for commits, or null if the account lacks one of them. */
function getVostrelIdentity(user: AuthUser | null): GitIdentity | null {
  const email = removeForbiddenCharacters(user?.primary_email);
  const name = removeForbiddenCharacters(user?.display_name) || email.replace(/@.*/, '');
  return hasText(name) && hasText(email) ? { name, email } : null;
}

/**
 * Returns a function that finds the author for commits if git has no settings for it. For repositories on GitHub, this
 * is the user's GitHub account with its public email address, because GitHub can reject commits that reveal a private
 * one.
 */
export const createCommitIdentityResolver =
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
    return account?.identity ?? getVostrelIdentity(sessionSupervisor.getSnapshot().user);
  };
