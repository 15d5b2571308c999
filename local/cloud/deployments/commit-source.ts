import { join } from 'node:path';
import { runCommand } from '../../../base/node/git';
import { hostGitPath } from '../git-host/host-git';
import { repositoriesIn } from '../git-host/repositories';
import type { ProjectStore } from '../projects/project-store';
import type { Deployment } from './deployment-store';

/** A repository without files has to be named outright. */
const hasCommit = async (repository: string, commit: string, isBare: boolean) => {
  const place = isBare ? [`--git-dir=${repository}`] : [];
  const args = [...place, 'cat-file', '-e', `${commit}^{commit}`];
  return (await runCommand(hostGitPath(), args, repository)).code === 0;
};

/** Finds the repository that has the commit of a run: Vostrel Git's, or a folder of who published it. */
export const createCommitSource =
  (dataFolder: string, projects: Pick<ProjectStore, 'checkoutsOf'>) =>
  async ({ project_id, account_id, source_provider, commit_sha }: Deployment): Promise<string> => {
    const isHosted = source_provider === 'vostrel';
    const places = isHosted
      ? [join(repositoriesIn(dataFolder), `${project_id}.git`)]
      : projects.checkoutsOf(project_id, account_id).map(({ local_path }) => local_path);
    for (const place of places) if (await hasCommit(place, commit_sha, isHosted)) return place;
    throw new Error('The commit to publish was not found on this computer. Publish again.');
  };
