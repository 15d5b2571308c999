import type { Project } from '../services/cloud/projects/project';
import { linkedToRepository } from '../services/placement/linked-to-repository';
import { codeBackups } from '../services/platform/main-process';

const NOT_CREATED = 'The GitHub repository could not be created.';
const RETRY = 'Press Sync GitHub in a chat of this project to finish.';

/** What GitHub is to be asked for; null when the folder needs or can have no new repository. */
async function findOffer(projectPath: string) {
  const probe = await codeBackups()?.custodyProbe(projectPath, { sourceProvider: 'github' });
  if (!probe?.success) {
    console.error('[custody] probe failed; no repository offer:', probe?.error);
    return null;
  }
  const { route, existingGitHubRepo, suggestedName, ghAccount, pushEligible } = probe;
  if (route !== 'github' || existingGitHubRepo || !suggestedName || !ghAccount) return null;
  return { repositoryName: suggestedName, expectedAccount: ghAccount, allowPush: pushEligible };
}

/** How far the repository of a new project has come; the project stands in any case. */
interface RepositoryStep {
  project: Project;
  /** For the user, when not all went well. */
  message: string | null;
}

/** Gives a new project that is to be kept on GitHub its private repository there. It never throws. */
export async function createRepositoryAfterProjectCreation(
  project: Project,
  projectPath: string,
): Promise<RepositoryStep> {
  if (project.repository_full_name) return { project, message: null };
  try {
    const offer = await findOffer(projectPath);
    if (!offer) return { project, message: null };
    const request = { ...offer, projectId: project.id, projectPath };
    const answer = await codeBackups()?.ensureGitHubRepo(request);
    if (!answer?.success || !(answer.provisioned || answer.alreadyPresent)) {
      return { project, message: `${answer?.error || NOT_CREATED} ${RETRY}` };
    }
    const { repositoryFullName: name, error: warning } = answer;
    const linked = name ? await linkedToRepository(project, projectPath, name) : null;
    const words = linked
      ? warning && `Created ${name}. ${warning}`
      : [
          `Created ${name ?? 'your new repository'}, but this project could not be linked to it yet.`,
          ...[RETRY, warning].filter(Boolean),
        ].join(' ');
    return { project: linked ?? project, message: words || null };
  } catch (error) {
    console.error('[custody] ensure threw; repository not created:', error);
    return { project, message: NOT_CREATED };
  }
}
