/*
 * Joins a simulated GitHub, a cloud service and a temporary home folder into one setup for
 * publishing tests. GitHub starts first, because creating the home folder stubs environment
 * variables from its settings and signs in to it. The returned options closures share the
 * service's address and the owner's token, so they're only useful until `close` runs.
 */
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { vi } from 'vitest';
import { registerGitEnvironmentProvider } from '../../../../../base/node/git';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { startTestService } from '../../../../../local/cloud/test-service';
import { GitHub } from '../../../../../tests/github/github';
import type { GitHubCommands } from '../custody/github/github-commands';
import type { DeploymentPublisherOptions } from '../deployments/publisher-options';
import { createHomeFolderSignedInToGitHub } from './github-home-fixture';

/** Starts a simulated GitHub and the cloud service, and creates the home folder of a user who is signed in to both. */
export async function startGitHubAndCloudTestServers(
  githubCommands: DeploymentPublisherOptions['commands'] &
    Pick<GitHubCommands, 'githubGitCommandEnvironment'>,
) {
  const github = await GitHub.start();
  const service = await startTestService();
  const owner = await service.signIn('host');
  const home = await createHomeFolderSignedInToGitHub(github);
  // The home folder is new, so git finds no identity of the developer there, and commits need one.
  // Appending keeps whatever the sign-in may have written to this file.
  await appendFile(join(home, '.gitconfig'), '[user]\n\tname = Ada\n\temail = ada@example.com\n');
  const uninstall = registerGitEnvironmentProvider(githubCommands.githubGitCommandEnvironment);
  // The spies still record calls, so tests can check what was logged without printing it.
  for (const method of ['error', 'info', 'warn'] as const)
    vi.spyOn(console, method).mockReturnValue();
  const close = async () => {
    uninstall();
    await service.close();
    await github.stop();
    // Also undoes the variables stubbed while creating the home folder, so `HOME` no longer points
    // to the folder when it's deleted.
    vi.unstubAllEnvs();
    await removeFolderWithRetries(home);
  };
  /** Returns the options for publishing the projects in these folders. */
  const publisherOptions = (folders: readonly string[]): DeploymentPublisherOptions => ({
    apiBaseUrl: service.address,
    // Compares exact strings: with `/a/b` in `folders`, `/a/b/` isn't registered.
    isProjectRootRegistered: (path) => folders.includes(path),
    getAccessToken: async () => owner.token,
    getDeviceId: () => 'desk',
    getSourceStorageProvider: async () => 'github',
    openExternal: async () => {},
    registerRepository: async () => {},
    commands: githubCommands,
    pullRequests: { findMerged: async () => null },
    // Makes a test fail visibly if publishing takes the path for managed repositories, although
    // the storage provider is `github`.
    getManagedGitConnection: async () => {
      throw new Error('This project is on GitHub.');
    },
  });
  return { github, service, owner, home, publisherOptions, close };
}
