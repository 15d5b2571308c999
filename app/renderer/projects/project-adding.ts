import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import { SERVICE_AWAY } from '../../shared/sentences';
import { toast } from '../kit';
import type { CreateProjectOptions } from '../regions';
import { deploymentsApi } from '../services/cloud/deployments/deployments-api';
import { failureText } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { newProjectFolders } from '../services/platform/main-process';
import { platformService } from '../services/platform/platform-service';
import { showAlert } from '../services/show-alert';
import { createSnapshotStore } from '../services/snapshot-store';
import { unfinishedSetup } from './unfinished-setup';

/** What the user is asked while a project is added. */
type ProjectQuestion =
  | { kind: 'name' }
  /** The chosen folder has no repository. */
  | { kind: 'missing-git'; folder: { path: string; isEmpty: boolean } }
  /** Whether an agent may prepare the folder. */
  | { kind: 'setup'; folderPath: string };

interface ProjectAddingInputs {
  createProject(folderPath: string, options: CreateProjectOptions): Promise<Project>;
  /** This computer can't run agents yet. */
  isDesktopSetupPending(): boolean;
}

type NewProjectFolders = NonNullable<ReturnType<typeof newProjectFolders>>;

const FINISHING = 'Finishing desktop setup.';

/** Leads from a new name, or from a folder on disk, to an open project. */
export class ProjectAdding {
  readonly question = createSnapshotStore<ProjectQuestion | null>(null);
  /** By the new project's name: folders that were made for one which the service never got. */
  private readonly unused = new Map<string, string>();

  constructor(private readonly inputs: ProjectAddingInputs) {}

  startNewProject = () => this.question.publish({ kind: 'name' });
  cancel = () => this.question.publish(null);

  openExistingFolder = async (): Promise<void> => {
    if (this.inputs.isDesktopSetupPending()) {
      toast.info(`${FINISHING} You can import a folder when it is ready.`);
      return;
    }
    this.cancel();
    const folder = await this.ask(
      (folders) => folders.pickFolder(),
      'Failed to prepare project folder.',
    );
    if (!folder) return;
    if (!folder.hasGit) this.question.publish({ kind: 'missing-git', folder });
    else await this.addChosen(folder);
  };

  /** The chosen folder gets the repository that it lacks. */
  createRepositoryHere = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'missing-git') return;
    this.cancel();
    const answer = await platformService.initGit(question.folder.path);
    if (answer.success) await this.addChosen(question.folder);
    else showAlert(answer.error);
  };

  /** The question stays while this computer isn't ready: the folder would have to be chosen again. */
  answerSetup = async (setupDevEnvironment: boolean): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'setup') return;
    if (this.inputs.isDesktopSetupPending()) {
      toast.info(`${FINISHING} Your selected folder will stay here.`);
      return;
    }
    this.cancel();
    await this.add(question.folderPath, { setupDevEnvironment });
  };

  /** Goes on with the folder during whose setup the application ended. */
  resumeSetup = async (): Promise<void> => {
    const folderPath = unfinishedSetup();
    if (folderPath) await this.add(folderPath, { setupDevEnvironment: true });
  };

  /** Answers where the new project lies, or null when there is none; the user knows why by then. */
  createNew = async (
    name: string,
    sourceProvider: SourceStorageProvider | null = null,
  ): Promise<string | null> => {
    if (this.inputs.isDesktopSetupPending()) return null;
    // What can be published begins as an app.
    const { isLeanPublishEnabled, isServiceAway } = await deploymentsApi.capabilities();
    if (isServiceAway) {
      showAlert(SERVICE_AWAY);
      return null;
    }
    const starter = isLeanPublishEnabled ? 'nextjs' : 'scratch';
    const folder = await this.ask(async (folders) => {
      const answer = await folders.createProjectFolder(name, starter);
      const path = this.unused.get(name);
      const isUnused = !answer.success && answer.code === 'EEXIST' && path !== undefined;
      return isUnused ? { success: true as const, path } : answer;
    }, 'Failed to create project folder.');
    if (!folder) return null;
    this.unused.set(name, folder.path);
    const options = {
      ...{ setupDevEnvironment: false, displayName: name },
      ...(sourceProvider && { sourceProvider }),
    };
    if (!(await this.add(folder.path, options))) return null;
    this.unused.delete(name);
    return folder.path;
  };

  private async addChosen({ path, isEmpty }: { path: string; isEmpty: boolean }): Promise<void> {
    if (isEmpty) await this.add(path, { setupDevEnvironment: false });
    else this.question.publish({ kind: 'setup', folderPath: path });
  }

  /** Null when there is no folder; unless the user has closed the dialog, they are told why. */
  private async ask<Answer extends { success: boolean; error?: string; canceled?: boolean }>(
    question: (folders: NewProjectFolders) => Promise<Answer>,
    fallback: string,
  ): Promise<Extract<Answer, { success: true }> | null> {
    const folders = newProjectFolders();
    const answer = await (folders && question(folders))?.catch((error) => {
      console.error(fallback, error);
    });
    if (answer?.success) return answer as Extract<Answer, { success: true }>;
    if (!answer?.canceled) showAlert(answer?.error || fallback);
    return null;
  }

  private async add(folderPath: string, options: CreateProjectOptions): Promise<boolean> {
    try {
      await this.inputs.createProject(folderPath, options);
      return true;
    } catch (error) {
      console.error('Failed to add project:', error);
      showAlert(failureText(error, 'Failed to add project.'));
      return false;
    }
  }
}
