import { canonicalFolder, canonicalPathKey } from '../../../base/node/canonical-path';
import { isPathInsideRoot } from '../../../base/node/file-identity';
import { resolveCommonGitFolder, findGitFolder, getCheckoutRoot } from '../../../base/node/git';
import { createRepositoryStore, getRepositoriesFolder } from '../git-host/repositories';
import type { ProjectStore } from '../projects/project-store';
import type { Deployment } from './deployment-store';
import { hasCommit } from './fetch-commit';

interface CommitSource {
  /** Vostrel Git's, or the owner's own folder of the project. */
  repository: string;
  /** The owner's own folders of the project on this computer. */
  folders: string[];
}

/** Git's own folder of the repository that a folder is part of, the same for each of its worktrees. */
async function repositoryAt(folder: string): Promise<string | null> {
  const gitFolder = findGitFolder(folder);
  return gitFolder && canonicalPathKey(await resolveCommonGitFolder(gitFolder));
}

/** Finds the repository that has the commit of a run. */
export function createRepositoryFinder(
  dataFolder: string,
  projects: Pick<ProjectStore, 'checkoutsOf' | 'owner' | 'projectsOf'>,
  /** The account Host, to whom this computer belongs. */
  host: string,
) {
  const { pathOf } = createRepositoryStore(getRepositoriesFolder(dataFolder));
  const foldersOf = (projectId: string, owner: string) =>
    projects.checkoutsOf(projectId, owner).map(({ local_path }) => local_path);

  /** Others may name any folder as theirs: what is in a repository of the host's, submodules included, is his. */
  async function withoutHosts(named: readonly string[]): Promise<string[]> {
    const ofHost = projects.projectsOf(host).flatMap(({ id }) => foldersOf(id, host));
    const find = (folder: string) => repositoryAt(folder).catch(() => null);
    const taken = await Promise.all(ofHost.map(find));
    const folders = named.map((folder) => getCheckoutRoot(canonicalFolder(folder)));
    const found = await Promise.all(folders.map(find));
    return folders.filter((_, place) => {
      const repository = found[place];
      return repository && !taken.some((one) => one && isPathInsideRoot(one, repository));
    });
  }

  return async (run: Deployment): Promise<CommitSource> => {
    const isHosted = run.source_provider === 'vostrel';
    const owner = projects.owner(run.project_id)?.account_id ?? '';
    const named = foldersOf(run.project_id, owner);
    const folders = owner === host ? named : await withoutHosts(named);
    for (const repository of isHosted ? [pathOf(run.project_id)] : folders) {
      if (await hasCommit(repository, run.commit_sha, isHosted)) return { repository, folders };
    }
    throw new Error('The commit to publish was not found on this computer. Publish again.');
  };
}
