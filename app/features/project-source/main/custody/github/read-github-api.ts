/*
 * Returns the parsed JSON of one GitHub API path, with a single signal, by default a minute long,
 * that covers both attempts together.
 */
import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { getHostnameOptionForGitHubCli, runGithubCommand } from './github-commands';

interface ReadOptions {
  env: NodeJS.ProcessEnv;
  signal?: AbortSignal;
}

const TIMEOUT_MS = 60_000;

/**
 * Reads from GitHub's API with the user's `gh`. If that fails and the environment has a token, sends the request
 * directly.
 */
export async function readGithubApi(
  path: string,
  folder: string,
  { env, signal = AbortSignal.timeout(TIMEOUT_MS) }: ReadOptions,
): Promise<unknown> {
  try {
    const read = ['api', ...getHostnameOptionForGitHubCli(), path];
    const output = await runGithubCommand(read, folder, { env, signal });
    return JSON.parse(output);
  } catch (error) {
    // Output of `gh` that isn't valid JSON also leads here.
    const token = env.GH_TOKEN || env.GITHUB_TOKEN;
    if (!token) throw error;
    const headers = {
      Authorization: `Bearer ${token}`,
      Accept: 'application/vnd.github+json',
    };
    const { apiUrl } = getGitHubAddresses(process.env);
    const response = await fetch(`${apiUrl}/${path}`, { headers, signal });
    // The caller gets the error from `gh` and not the status of the second attempt, but a failed
    // connection or an expired signal throws its own error.
    if (!response.ok) throw error;
    return response.json();
  }
}
