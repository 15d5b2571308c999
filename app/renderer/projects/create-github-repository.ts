import type { Project } from '../services/cloud/projects/project';
import { reloadProjectIfLinkedToRepository } from '../services/placement/refresh-linked-project';
import { getCodeBackupsApi } from '../services/platform/main-process';

const NOT_CREATED = 'The GitHub repository could not be created.';
const RETRY = 'To try again, press Sync GitHub in a chat of this project.';

/**
 * Returns the parameters for creating a GitHub repository. Returns null if the folder already has a GitHub repository,
 * or if no repository can be created for it.
 */
async function findRepositoryRequest(projectPath: string) {
  const probe = await getCodeBackupsApi()?.custodyProbe(projectPath, { sourceProvider: 'github' });
  if (!probe?.success) {
    console.error('[custody] probe failed; no repository offer:', probe?.error);
    return null;
  }
  const { route, existingGitHubRepo, suggestedName, ghAccount, pushEligible } = probe;
  if (route !== 'github' || existingGitHubRepo || !suggestedName || !ghAccount) return null;
  return { repositoryName: suggestedName, expectedAccount: ghAccount, allowPush: pushEligible };
}

/** The result of creating a repository for a project. The project exists even if this has failed. */
interface RepositoryStep {
  project: Project;
  /** An error message for the user, or null. */
  message: string | null;
}

/** Creates a private GitHub repository for a new project if its code should be stored there. Never throws. */
export async function createRepositoryAfterProjectCreation(
  project: Project,
  projectPath: string,
): Promise<RepositoryStep> {
  if (project.repository_full_name) return { project, message: null };
  try {
    const repositoryRequest = await findRepositoryRequest(projectPath);
    if (!repositoryRequest) return { project, message: null };
    const request = { ...repositoryRequest, projectId: project.id, projectPath };
    const answer = await getCodeBackupsApi()?.ensureGitHubRepo(request);
    if (!answer?.success || !(answer.provisioned || answer.alreadyPresent)) {
      return { project, message: `${answer?.error || NOT_CREATED} ${RETRY}` };
    }
    const { repositoryFullName: name, error: warning } = answer;
    const linkedProject = name
      ? await reloadProjectIfLinkedToRepository(project, projectPath, name)
      : null;
    if (linkedProject) {
      return { project: linkedProject, message: warning ? `Created ${name}. ${warning}` : null };
    }
    const notLinked = `Created ${name ?? 'your new repository'}, but this project could not be linked to it yet.`;
    return { project, message: [notLinked, RETRY, warning].filter(Boolean).join(' ') };
  } catch (error) {
    console.error('[custody] ensure threw; repository not created:', error);
    return { project, message: NOT_CREATED };
  }
}
