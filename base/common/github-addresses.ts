import { type Environment, SETTING } from './setting-names';

export interface GitHubAddresses {
  /** The domain of GitHub's website and of its git repositories. */
  host: string;
  apiUrl: string;
  /** The base URL for signing in with a code that the user enters on GitHub's website. */
  loginUrl: string;
  /** The part of a clone URL before the repository's full name, without a slash at the end. */
  cloneUrl: string;
  /** The origin of the URLs of profile pictures. */
  avatarOrigin: string;
  /** The domain of the email addresses that GitHub provides for commits, to keep the real ones private. */
  noReplyDomain: string;
}

/** The website of GitHub's command-line tool. */
export const GITHUB_CLI_WEBSITE = 'https://cli.github.com';

const withoutSlash = (url: string) => url.replace(/\/+$/, '');

export function getGitHubAddresses(env: Environment): GitHubAddresses {
  const host = (env[SETTING.githubHost] || 'github.com').toLowerCase();
  return {
    host,
    apiUrl: withoutSlash(env[SETTING.githubApiUrl] || 'https://api.github.com'),
    loginUrl: withoutSlash(env[SETTING.githubLoginUrl] || `https://${host}`),
    cloneUrl: withoutSlash(env[SETTING.githubCloneUrl] || `https://${host}`),
    avatarOrigin: 'https://avatars.githubusercontent.com',
    noReplyDomain: `users.noreply.${host}`,
  };
}
