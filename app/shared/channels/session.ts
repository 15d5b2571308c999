import type { IpcResult } from '../ipc-result';
import type { ProjectStarter } from '../project-starter';
import { createRequestChannel } from './channel';

export type PickedFolder =
  | {
      success: true;
      canceled: false;
      path: string;
      /** The real path without symbolic links. Projects store their folder in this form. */
      realPath: string;
      /** Whether the folder itself is the root of a git repository. */
      hasGit: boolean;
      isEmpty: boolean;
      /** Whether the folder is the user's home folder, or contains it. No repository may be created there. */
      isHome: boolean;
      /** The former path of the project, if its folder has been moved or renamed. */
      formerPlace: string | null;
      /** The path of the enclosing git repository if the folder is a subfolder of one, or null. */
      repositoryAround: string | null;
      /** The git repositories inside the folder. Empty if the folder itself is a repository. */
      repositoriesInside: string[];
    }
  | {
      success: false;
      canceled: boolean;
      path: null;
      /** The error message. Absent if the user only closed the dialog. */
      error?: string;
      code?: string;
      retryable?: boolean;
    };

/** A folder that the page specifies itself, so that the main process needn't ask the user to choose one. */
export type KnownFolder =
  /** Specifies the folder that would be created for a new project called `projectName`. */
  | { projectName: string }
  /** Specifies the git repository that contains the folder `around`. */
  | { around: string };

export type ProjectFolderResult =
  | { success: true; path: string }
  | {
      success: false;
      error: string;
      code?: string;
      retryable?: boolean;
      /** The project's folder, if it was created before the error occurred and can still be opened. Otherwise null. */
      path: string | null;
    };

export const sessionChannels = {
  getId: createRequestChannel<[], IpcResult & { sessionId: string | null }>('session:get-id', 0),
  getMachineId: createRequestChannel<[], IpcResult & { machineId: string | null }>(
    'session:get-machine-id',
    0,
  ),
  /** Lets the user choose a folder, unless `known` specifies one. */
  pickFolder: createRequestChannel<[known?: KnownFolder], PickedFolder>('session:pick-folder', 1),
  /** Returns what is wrong with the name, or null if it is valid. */
  validateProjectName: createRequestChannel<[name: string], string | null>(
    'session:validate-project-name',
    1,
  ),
  createProjectFolder: createRequestChannel<
    [projectName: string, starter: ProjectStarter],
    ProjectFolderResult
  >('session:create-project-folder', 2),
};
