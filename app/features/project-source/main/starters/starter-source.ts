import type { ProjectStarter } from '../../../../shared/project-starter';

/** A starter that brings files. */
export type TemplateStarter = Exclude<ProjectStarter, 'scratch'>;

/**
 * Puts a starter's files, and nothing else, into an empty folder that nobody else knows yet: no
 * `.git`, no link. The folder then gets its first commit and is copied into the project. A failure
 * is a sentence for the user; the folder is removed by the caller in every case.
 */
export type MaterializeStarter = (starter: TemplateStarter, folder: string) => Promise<void>;
