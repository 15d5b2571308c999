import type { Project } from '../cloud/projects/project';

/** New chats in it work on the computer of whoever shares it, with his AI accounts. */
export const isOnHostDesktop = (project: Project | null | undefined): boolean =>
  project?.access_role === 'member' && !project.path;

/** A member needs the project's files, or somebody who works on it for them. */
export const canUseProjectHere = (project: Project | null | undefined): boolean =>
  project?.access_role !== 'member' || Boolean(project.path) || project.shareable;
