import { withAbortSignal } from '../../../../../../base/common/deadline';
import { isRecord } from '../../../../../../base/common/is-record';
import { hasText } from '../../../../../../base/common/non-empty-text';
import type { GitIdentity } from '../../publishing/commit';
import { repositoryApplication } from '../repository-application';
import { getNoReplyEmail, isGitHubAccountId, isGitHubLogin } from './github-account';
import { readGithubApi } from './read-github-api';

class GithubCliAuthenticationError extends Error {
  override readonly name = 'GithubCliAuthenticationError';
  readonly code = 'GITHUB_IDENTITY_UNAVAILABLE';

  constructor() {
    super(
      'Could not read your GitHub profile to prepare the commit. Check your connection and retry. If this persists, reconnect the Vostrel GitHub App in Settings > Code Backup or configure Git user.name and user.email.',
    );
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: git allows no control characters in an author's name
const FORBIDDEN = /[<>\x00-\x1f\x7f]/;

/** Returns the profile of the GitHub account with which the application accesses the checkout's repository. */
async function readSessionProfile(folder: string): Promise<unknown> {
  const session = await repositoryApplication(folder);
  return session?.profile().finally(() => session.close());
}

async function readProfile(
  folder: string,
  env: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<unknown> {
  const sessionProfile = await withAbortSignal(() => readSessionProfile(folder), signal).catch(
    () => null,
  );
  return sessionProfile || readGithubApi('user', folder, { env, signal });
}

/**
 * Returns the author for new commits. This is the author set in `env` or, if there is none, the user's GitHub account.
 * Throws if neither is available.
 */
export async function githubCommitIdentity(
  folder: string,
  env: NodeJS.ProcessEnv,
  signal: AbortSignal,
): Promise<GitIdentity> {
  const { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email } = env;
  if (name && email && !FORBIDDEN.test(name + email)) return { name, email };
  try {
    const profile = await readProfile(folder, env, signal);
    const { login, id, name: fullName } = isRecord(profile) ? profile : {};
    if (!isGitHubLogin(login) || !isGitHubAccountId(id)) throw new Error('No account.');
    const canUseFullName = hasText(fullName) && !FORBIDDEN.test(fullName.trim());
    return {
      name: canUseFullName ? fullName.trim() : login,
      email: getNoReplyEmail({ login, accountId: id }),
    };
  } catch {
    throw new GithubCliAuthenticationError();
  }
}
