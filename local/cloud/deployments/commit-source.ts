import { canonicalPathKey, getCanonicalFolder } from '../../../base/node/canonical-path';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { findGitFolder, getCheckoutRoot, resolveCommonGitFolder } from '../../../base/node/git';
import { createRepositoryStore, getRepositoriesFolder } from '../git-host/repositories';
import type { ProjectStore } from '../projects/project-store';
import type { Deployment } from './deployment-store';
import { hasCommit } from './fetch-commit';

interface CommitSource {
  /**
   * The path of the repository with the commit: in Vostrel Git if the project is hosted there, otherwise one of the
   * owner's project folders.
   */
  repository: string;
  /** The owner's project folders on this computer. */
  folders: string[];
}

/**
 * Returns the `.git` folder of the repository that contains a folder. All worktrees of a repository have the same one.
 */
async function findRepository(folder: string): Promise<string | null> {
  const gitFolder = findGitFolder(folder);
  return gitFolder && canonicalPathKey(await resolveCommonGitFolder(gitFolder));
}

const tryFindRepository = (folder: string) => findRepository(folder).catch(() => null);

/** Returns a function that finds the repository with the commit of a deployment. */
export function createRepositoryFinder(
  dataFolder: string,
  projects: Pick<ProjectStore, 'checkoutsOf' | 'owner' | 'projectsOf'>,
  /** The account of the user who owns this computer. */
  hostAccountId: string,
) {
  const { pathOf } = createRepositoryStore(getRepositoriesFolder(dataFolder));
  const foldersOf = (projectId: string, owner: string) =>
    projects.checkoutsOf(projectId, owner).map(({ local_path }) => local_path);

  /**
   * Returns only the checkouts whose repository doesn't belong to this computer's owner. Otherwise, another user could
   * publish the owner's files.
   */
  async function leaveOutHostFolders(folders: readonly string[]): Promise<string[]> {
    const hostFolders = projects
      .projectsOf(hostAccountId)
      .flatMap(({ id }) => foldersOf(id, hostAccountId));
    const hostRepositories: string[] = [];
    for (const repository of await Promise.all(hostFolders.map(tryFindRepository))) {
      if (repository) hostRepositories.push(repository);
    }

    const checkouts = await Promise.all(
      folders.map(async (folder) => {
        const root = getCheckoutRoot(getCanonicalFolder(folder));
        return { root, repository: await tryFindRepository(root) };
      }),
    );
    const otherCheckouts = checkouts.filter(
      ({ repository }) =>
        repository !== null &&
        !hostRepositories.some((hostRepository) => isPathInsideRoot(hostRepository, repository)),
    );
    return otherCheckouts.map(({ root }) => root);
  }

  return async (run: Deployment): Promise<CommitSource> => {
    const isHosted = run.source_provider === 'vostrel';
    const owner = projects.owner(run.project_id)?.account_id ?? '';
    const registeredFolders = foldersOf(run.project_id, owner);
    const folders =
      owner === hostAccountId ? registeredFolders : await leaveOutHostFolders(registeredFolders);
    for (const repository of isHosted ? [pathOf(run.project_id)] : folders) {
      if (await hasCommit(repository, run.commit_sha, isHosted)) return { repository, folders };
    }
    throw new Error('The commit to publish was not found on this computer. Publish again.');
  };
}
