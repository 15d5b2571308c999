/*
 * Prepares an isolated GitHub project for tests: a simulated server, a temporary home folder, and
 * a repository whose `main` is already pushed. The environment has to be in place before the
 * sign-in and the git commands, because they read it. Cleanup goes through the caller's
 * `registerCleanup`, so the caller decides how long the project lives.
 */
import { join } from 'node:path';
import { vi } from 'vitest';
import { registerGitEnvironmentProvider } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import { GitHub } from '../../../../../../tests/github/github';
import { createGitHubCommands } from '../../custody/github/github-commands';
import type { GitHubCredentialSource } from '../../custody/github/github-integration';
import { commitFile, createTemporaryFolder, setGitIdentity } from '../../project-fixture';
import { createGitHubPullRequestService } from './github-pull-requests';

/** Starts a simulated GitHub server, signs `gh` in to it, and creates a project whose repository is on this server. */
export async function createGitHubProject(
  registerCleanup: (end: () => Promise<void>) => void,
  commandCredential: GitHubCredentialSource['commandCredential'] = async () => ({ token: null }),
) {
  const github = await GitHub.start();
  const home = await createTemporaryFolder(registerCleanup);
  registerCleanup(async () => {
    vi.unstubAllEnvs();
    await github.stop();
  });
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  // These variables would take precedence over the sign-in that is stored in the temporary home
  // folder.
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_CONFIG_DIR', 'GIT_SSL_CAINFO']) {
    vi.stubEnv(name, undefined);
  }
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  await github.signIn(home);
  await github.createRepository('ada/shop');
  const folder = join(home, 'shop');
  const git = (...args: string[]) => runGit(args, folder);
  await runGit(['init', '-qb', 'main', folder], home);
  await setGitIdentity(folder);
  await commitFile(folder, 'a.txt', 'one');
  await git('remote', 'add', 'origin', 'https://github.com/ada/shop.git');
  // Tests start their branches from `origin/main`, so it has to exist on the server.
  await git('push', '-q', 'origin', 'main');
  const commands = createGitHubCommands({ commandCredential });
  const uninstall = registerGitEnvironmentProvider(commands.githubGitCommandEnvironment);
  registerCleanup(async () => uninstall());
  // The service reads this same array on each call. Tests allow another folder by pushing to it,
  // not by replacing it.
  const trusted = [folder];
  const pullRequests = createGitHubPullRequestService({
    commands,
    writing: {
      getAllowedProjectRoots: () => trusted,
      generateCommitDraft: async () => ({ message: 'Drafted' }),
      // Lists the commits in the body, so that tests can check which ones a pull request was
      // described with.
      generatePullRequestDraft: async ({ commits }) => ({
        title: 'A change',
        body: `For the shop: ${commits.join(', ')}.`,
      }),
    },
  });
  return { github, home, folder, trusted, pullRequests };
}
