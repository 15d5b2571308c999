import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import type { KnownFolder, PickedFolder } from '../../shared/channels/session';
import { SERVICE_UNREACHABLE } from '../../shared/user-messages';
import { tellIfLate, toast } from '../kit';
import { deploymentsApi } from '../services/cloud/deployments/deployments-api';
import { failureText } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { newProjectFolders } from '../services/platform/main-process';
import { platformService } from '../services/platform/platform-service';
import { showAlert } from '../services/show-alert';
import { createSnapshotStore } from '../services/snapshot-store';
import type { CreateProjectOptions } from './create-project-options';
import { SetupNotBegun } from './setup-chat';
import { unfinishedSetup } from './unfinished-setup';

/** What the user is asked while a project is added. */
type ProjectQuestion =
  | { kind: 'name'; tried?: string }
  /** A new project of this name would lie where a folder is already. */
  | { kind: 'taken-name'; name: string }
  /** The chosen folder has no repository. */
  | { kind: 'missing-git'; folder: ChosenFolder }
  /** The chosen folder seems to be that of a project whose own is gone. */
  | { kind: 'moved'; project: Project; folder: ChosenFolder }
  /** Whether an agent may prepare the folder. */
  | { kind: 'setup'; folderPath: string; displayName?: string }
  /** The folder is a project, but the chat in which an agent prepares it could not begin. */
  | { kind: 'late-setup'; folderPath: string; reason: string };

type ChosenFolder = Extract<PickedFolder, { success: true }>;

interface ProjectAddingInputs {
  /** Whose folder this is. */
  findProjectIn(folderPath: string): Project | undefined;
  openProject(project: Project): void;
  /** Goes on with the project in its new folder; false when that can't be, and the user knows why. */
  followProject(project: Project, folderPath: string): Promise<boolean>;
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

  /** Whoever chooses another name changes the one that is taken. */
  chooseAnotherName = () => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'taken-name') {
      this.question.publish({ kind: 'name', tried: question.name });
    }
  };

  openExistingFolder = (): Promise<void> => this.openFolder();

  /** The folder that is in the way of a new project. */
  openTakenFolder = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'taken-name') await this.openFolder({ projectName: question.name });
  };

  /** The repository to which the chosen folder belongs. */
  openRepositoryAround = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'missing-git') await this.openFolder({ around: question.folder.path });
  };

  private async openFolder(known?: KnownFolder): Promise<void> {
    if (this.inputs.isDesktopSetupPending()) {
      toast.info(`${FINISHING} You can import a folder when it is ready.`);
      return;
    }
    this.cancel();
    const folder = await this.ask(
      (folders) => folders.pickFolder(known),
      'Failed to prepare project folder.',
    );
    if (!folder) return;
    const { findProjectIn, openProject } = this.inputs;
    const project = findProjectIn(folder.realPath);
    const moved = folder.formerPlace ? findProjectIn(folder.formerPlace) : undefined;
    const name = known && 'projectName' in known ? known.projectName : undefined;
    if (project) openProject(project);
    else if (moved) this.question.publish({ kind: 'moved', project: moved, folder });
    else if (!folder.hasGit) this.question.publish({ kind: 'missing-git', folder });
    else await this.addChosen(folder, name);
  }

  /** The question stays where the project can't go on there: the folder may become another one. */
  followMoved = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'moved') return;
    if (await this.inputs.followProject(question.project, question.folder.path)) this.cancel();
  };

  addMovedAsNew = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'moved') return;
    this.cancel();
    await this.addChosen(question.folder);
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
    const { folderPath, displayName } = question;
    await this.importFolder(folderPath, {
      setupDevEnvironment,
      ...(displayName && { displayName }),
      ...(!setupDevEnvironment && { asksFirst: true }),
    });
  };

  retrySetup = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'late-setup') return;
    this.cancel();
    await this.resume(question.folderPath);
  };

  /** Goes on with the folder during whose setup the application ended. */
  resumeSetup = async (): Promise<void> => {
    const folderPath = unfinishedSetup();
    if (folderPath) await this.resume(folderPath);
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
      showAlert(SERVICE_UNREACHABLE);
      return null;
    }
    const starter = isLeanPublishEnabled ? 'nextjs' : 'scratch';
    const folder = await this.ask(async (folders) => {
      const answer = await folders.createProjectFolder(name, starter);
      if (answer.success || answer.code !== 'EEXIST') return answer;
      const path = this.unused.get(name);
      if (path !== undefined) return { success: true as const, path };
      this.question.publish({ kind: 'taken-name', name });
      return { success: false as const, canceled: true };
    }, 'Failed to create project folder.');
    if (!folder) return null;
    this.unused.set(name, folder.path);
    const options = {
      setupDevEnvironment: false,
      displayName: name,
      ...(sourceProvider && { sourceProvider }),
    };
    if (!(await this.add(folder.path, options))) return null;
    this.unused.delete(name);
    return folder.path;
  };

  private resume = (folderPath: string) =>
    this.importFolder(folderPath, { setupDevEnvironment: true, resumesSetup: true });

  private async addChosen(
    { path: folderPath, isEmpty }: { path: string; isEmpty: boolean },
    displayName?: string,
  ): Promise<void> {
    const named = displayName && { displayName };
    if (isEmpty) await this.importFolder(folderPath, { setupDevEnvironment: false, ...named });
    else this.question.publish({ kind: 'setup', folderPath, ...named });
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

  private importFolder = (folderPath: string, options: CreateProjectOptions): Promise<boolean> =>
    tellIfLate('Importing the project…', this.add(folderPath, options));

  private async add(folderPath: string, options: CreateProjectOptions): Promise<boolean> {
    try {
      await this.inputs.createProject(folderPath, options);
      return true;
    } catch (error) {
      console.error('Failed to add project:', error);
      if (error instanceof SetupNotBegun) {
        this.question.publish({ kind: 'late-setup', folderPath, reason: error.message });
        return true;
      }
      showAlert(failureText(error, 'Failed to add project.'));
      return false;
    }
  }
}
