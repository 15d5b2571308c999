import { runCommand } from '../../../base/node/git';
import { hostGitPath } from '../git-host/host-git';
import { createRepositories, repositoriesIn } from '../git-host/repositories';
import type { ProjectStore } from '../projects/project-store';
import type { Deployment } from './deployment-store';

/** A repository without files has to be named outright. */
const hasCommit = async (repository: string, commit: string, isBare: boolean) => {
  const place = isBare ? [`--git-dir=${repository}`] : [];
  const args = [...place, 'cat-file', '-e', `${commit}^{commit}`];
  return (await runCommand(hostGitPath(), args, repository)).code === 0;
};

/** Finds the repository that has the commit of a run: Vostrel Git's, or the owner's own folder of the project. */
export function createCommitSource(
  dataFolder: string,
  projects: Pick<ProjectStore, 'checkoutsOf' | 'owner'>,
) {
  const { pathOf } = createRepositories(repositoriesIn(dataFolder));
  return async (run: Deployment): Promise<string> => {
    const isHosted = run.source_provider === 'vostrel';
    const owner = projects.owner(run.project_id)?.account_id ?? '';
    const places = isHosted
      ? [pathOf(run.project_id)]
      : projects.checkoutsOf(run.project_id, owner).map(({ local_path }) => local_path);
    for (const place of places) if (await hasCommit(place, run.commit_sha, isHosted)) return place;
    throw new Error('The commit to publish was not found on this computer. Publish again.');
  };
}
