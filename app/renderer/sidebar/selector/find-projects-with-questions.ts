import type { PermissionPrompt } from '../../../shared/permission-prompt';
import type { Project } from '../../services/cloud/projects/project';

/** A project's worktrees are in a folder next to it that has the same name with the suffix `-vostrel-worktrees`. */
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
