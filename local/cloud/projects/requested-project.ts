import type { Context } from 'hono';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type ProjectRole,
} from '../service-module';
import type { ProjectRow, ProjectStore } from './project-store';

/** Creates functions that find the project in a request, and check whether the caller may read or change it. */
export function createRequestedProjectFinder(
  context: Pick<CloudContext, 'projectRole'>,
  projects: Pick<ProjectStore, 'project'>,
) {
  /** Returns the project with the ID in the request's path. Throws an error if the caller isn't a member. */
  function projectOf(c: Context<CloudEnvironment>): ProjectRow & { role: ProjectRole } {
    const id = c.req.param('id') ?? '';
    const project = projects.project(id);
    const role = context.projectRole(c.get('caller').userId, id);
    if (!project || !role) throw new CloudError(404, 'project_not_found', 'Project not found.');
    return { ...project, role };
  }

  /** Works like `projectOf`, but also throws an error if the caller isn't the owner. */
  function ownedProject(c: Context<CloudEnvironment>) {
    const project = projectOf(c);
    if (project.role !== 'owner') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    return project;
  }

  return { projectOf, ownedProject };
}

export type RequestedProjectFinder = ReturnType<typeof createRequestedProjectFinder>;
