import { type GitHubAddresses, getGitHubAddresses } from '../../../base/common/github-addresses';
import { type Environment, SETTING } from '../../../base/common/setting-names';

/** The user's own GitHub App. */
export interface GitHubAppSettings extends GitHubAddresses {
  clientId: string;
  /** The page on which the user chooses the repositories that the App may access. */
  installUrl: string | null;
}

/** Reads the GitHub App from the environment, or returns null if none is registered. */
export function readGitHubAppSettings(env: Environment): GitHubAppSettings | null {
  const clientId = env[SETTING.githubAppClientId]?.trim();
  if (!clientId) return null;
  const slug = env[SETTING.githubAppSlug]?.trim() ?? '';
  const addresses = getGitHubAddresses(env);
  return {
    ...addresses,
    clientId,
    installUrl: /^[A-Za-z0-9_-]+$/.test(slug)
      ? `https://${addresses.host}/apps/${slug}/installations/new`
      : null,
  };
}
