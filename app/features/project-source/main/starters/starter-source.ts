import type { ProjectStarter } from '../../../../shared/project-starter';

/** A starter whose files are downloaded, unlike the one for an empty project. */
export type TemplateStarter = Exclude<ProjectStarter, 'scratch'>;

/**
 * Downloads the files of a starter into an empty folder. The result contains no `.git` folder and no links. If the
 * download fails, rejects with a message for the user. The caller has to delete the folder in any case.
 */
export type MaterializeStarter = (starter: TemplateStarter, folder: string) => Promise<void>;
