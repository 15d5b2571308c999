import type { PermissionPrompt } from '../../../shared/permission-prompt';
import type { Project } from '../../services/cloud/projects/project';

/** Worktrees lie beside the project, in a folder that has its name. */
const INSIDE = /^(?:-vostrel-worktrees)?(?:[/\\]|$)/;

/** The projects in which an agent waits for an answer. */
export const askingProjects = (
  projects: readonly Project[],
  questions: readonly Pick<PermissionPrompt, 'projectPath'>[],
): ReadonlySet<string> =>
  new Set(
    projects
      .filter(({ path }) =>
        questions.some(
          ({ projectPath }) =>
            path && projectPath.startsWith(path) && INSIDE.test(projectPath.slice(path.length)),
        ),
      )
      .map(({ id }) => id),
  );
