import type { Project } from '../cloud/projects/project';

/** A member needs the project's files, or somebody who works on it for them. */
export const canUseProjectHere = (project: Project | null | undefined): boolean =>
  project?.access_role !== 'member' || Boolean(project.path) || project.shareable;
