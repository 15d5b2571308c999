import type { IpcResult } from '../ipc-result';
import type { ProjectStarter } from '../project-starter';
import { request } from './channel';

export type PickedFolder =
  | {
      success: true;
      canceled: false;
      path: string;
      /** Without links, as projects have it. */
      realPath: string;
      /** It holds a git repository of its own. */
      hasGit: boolean;
      isEmpty: boolean;
      /** All of the user's own files lie in it: it gets no repository. */
      isHome: boolean;
      /** Where it was as a project, if it was moved or renamed since. */
      formerPlace: string | null;
      /** The repository around it that has its files. */
      repositoryAround: string | null;
      /** Those in it that are repositories of their own, in a folder that is none. */
      repositoriesInside: string[];
    }
  | {
      success: false;
      canceled: boolean;
      path: null;
      /** Absent when the user has closed the dialog. */
      error?: string;
      code?: string;
      retryable?: boolean;
    };

/** What need not be looked for. */
export type KnownFolder =
  /** The folder that a new project of this name would get. */
  | { projectName: string }
  /** The repository around the folder that was picked last. */
  | { around: string };

export type CreatedProjectFolder =
  | { success: true; path: string }
  | {
      success: false;
      error: string;
      code?: string;
      retryable?: boolean;
      /** The folder that stays on disk, from which the project can still be opened. */
      path: string | null;
    };

export const sessionChannels = {
  getId: request<[], IpcResult & { sessionId: string | null }>('session:get-id', 0),
  getMachineId: request<[], IpcResult & { machineId: string | null }>('session:get-machine-id', 0),
  /** The user chooses, unless the folder is known. */
  pickFolder: request<[known?: KnownFolder], PickedFolder>('session:pick-folder', 1),
  /** What is wrong with the name, or null. */
  validateProjectName: request<[name: string], string | null>('session:validate-project-name', 1),
  createProjectFolder: request<
    [projectName: string, starter: ProjectStarter],
    CreatedProjectFolder
  >('session:create-project-folder', 2),
};
