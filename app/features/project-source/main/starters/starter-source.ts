import type { ProjectStarter } from '../../../../shared/project-starter';

/** A starter whose files are downloaded, unlike the one for an empty project. */
export type TemplateStarter = Exclude<ProjectStarter, 'scratch'>;

/**
 * Downloads the files of a starter into an empty folder, without a `.git` folder or links. Afterwards, the caller makes
 * the first commit there and copies the folder into the project. If this fails, the error has a message for the user.
 * The caller always removes the folder.
 */
export type MaterializeStarter = (starter: TemplateStarter, folder: string) => Promise<void>;
