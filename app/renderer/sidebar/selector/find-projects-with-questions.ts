import type { PermissionPrompt } from '../../../shared/permission-prompt';
import type { Project } from '../../services/cloud/projects/project';

/**
 * Matches the rest of a path after the path of the project folder, if the path belongs to the project. This includes
 * worktrees, whose folder is next to the project folder and has the same name with a suffix.
 */
const PROJECT_SUBPATH = /^(?:-vostrel-worktrees)?(?:[/\\]|$)/;

/** Returns the IDs of the projects in which an agent waits for an answer. */
export const findProjectsWithQuestions = (
  projects: readonly Project[],
  questions: readonly Pick<PermissionPrompt, 'projectPath'>[],
): ReadonlySet<string> =>
  new Set(
    projects
      .filter(({ path }) =>
        questions.some(
          ({ projectPath }) =>
            path &&
            projectPath.startsWith(path) &&
            PROJECT_SUBPATH.test(projectPath.slice(path.length)),
        ),
      )
      .map(({ id }) => id),
  );
