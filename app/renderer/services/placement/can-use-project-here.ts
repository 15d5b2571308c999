import type { Project } from '../cloud/projects/project';

/**
 * Returns whether new chats in this project run on the computer of the person who shares it, with that person's AI
 * accounts.
 */
export const runsNewChatsOnHostComputer = (project: Project | null | undefined): boolean =>
  project?.access_role === 'member' && !project.path;

/**
 * Returns whether the user can chat in this project. This requires either the project's files on this computer, or a
 * host who shares the project.
 */
export const canUseProjectHere = (project: Project | null | undefined): boolean =>
  project?.access_role !== 'member' || Boolean(project.path) || project.shareable;
