import { createRepositories, repositoriesIn } from '../git-host/repositories';
import type { ProjectStore } from '../projects/project-store';
import type { Deployment } from './deployment-store';
import { hasCommit } from './fetch-commit';

interface CommitSource {
  /** Vostrel Git's, or the owner's own folder of the project. */
  repository: string;
  /** The owner's own folders of the project on this computer. */
  folders: string[];
}

/** Finds the repository that has the commit of a run. */
export function createCommitSource(
  dataFolder: string,
  projects: Pick<ProjectStore, 'checkoutsOf' | 'owner'>,
) {
  const { pathOf } = createRepositories(repositoriesIn(dataFolder));
  return async (run: Deployment): Promise<CommitSource> => {
    const isHosted = run.source_provider === 'vostrel';
    const owner = projects.owner(run.project_id)?.account_id ?? '';
    const checkouts = projects.checkoutsOf(run.project_id, owner);
    const folders = checkouts.map(({ local_path }) => local_path);
    for (const repository of isHosted ? [pathOf(run.project_id)] : folders) {
      if (await hasCommit(repository, run.commit_sha, isHosted)) return { repository, folders };
    }
    throw new Error('The commit to publish was not found on this computer. Publish again.');
  };
}
