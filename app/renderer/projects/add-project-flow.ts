import type { SourceStorageProvider } from '../../features/project-source/contract/custody';
import type { KnownFolder, PickedFolder } from '../../shared/channels/session';
import { SERVICE_UNREACHABLE } from '../../shared/user-messages';
import { showMessageIfSlow, toast } from '../kit';
import { deploymentsApi } from '../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import type { Project } from '../services/cloud/projects/project';
import { getNewProjectFoldersApi } from '../services/platform/main-process';
import { platformService } from '../services/platform/platform-service';
import { showAlert } from '../services/show-alert';
import { createSnapshotStore } from '../services/snapshot-store';
import type { CreateProjectOptions } from './create-project-options';
import { SetupChatError } from './setup-chat';
import { findFolderWithUnfinishedSetup } from './unfinished-setup';

/** The question in the dialog that is open while the user adds a project. */
type ProjectQuestion =
  | { kind: 'name'; tried?: string }
  /** A folder with the name of the new project already exists. */
  | { kind: 'taken-name'; name: string }
  /** The chosen folder isn't a git repository. */
  | { kind: 'missing-git'; folder: ChosenFolder }
  /** The chosen folder is probably an existing project that the user has moved. */
  | { kind: 'moved'; project: Project; folder: ChosenFolder }
  /** Asks whether an agent should set up the project. */
  | { kind: 'setup'; folderPath: string; displayName?: string }
  | { kind: 'late-setup'; folderPath: string; reason: string };

type ChosenFolder = Extract<PickedFolder, { success: true }>;

interface ProjectAddingInputs {
  /** Returns the project that a folder belongs to. */
  findProjectIn(folderPath: string): Project | undefined;
  openProject(project: Project): void;
  /**
   * Links a project to the folder to which it was moved. Returns false after an error, which the user has already seen.
   */
  followProject(project: Project, folderPath: string): Promise<boolean>;
  createProject(folderPath: string, options: CreateProjectOptions): Promise<Project>;
  /** Returns whether this computer is still being prepared for agents. */
  isDesktopSetupPending(): boolean;
}

type NewProjectFolders = NonNullable<ReturnType<typeof getNewProjectFoldersApi>>;

const FINISHING = 'Finishing desktop setup.';

/** Creates or adds a project step by step, and shows the dialogs that are needed. */
export class AddProjectFlow {
  readonly question = createSnapshotStore<ProjectQuestion | null>(null);
  /**
   * The folders of new projects that could not be created completely, by project name. The next attempt to create the
   * project uses the same folder.
   */
  private readonly unused = new Map<string, string>();

  constructor(private readonly inputs: ProjectAddingInputs) {}

  startNewProject = () => this.question.publish({ kind: 'name' });
  cancel = () => this.question.publish(null);

  chooseAnotherName = () => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'taken-name') {
      this.question.publish({ kind: 'name', tried: question.name });
    }
  };

  openExistingFolder = (): Promise<void> => this.openFolder();

  /** If a folder with the new project's name already exists, adds that folder instead of creating one. */
  openTakenFolder = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'taken-name') await this.openFolder({ projectName: question.name });
  };

  /** Adds the whole repository if the chosen folder is only a part of it. */
  openRepositoryAround = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind === 'missing-git') await this.openFolder({ around: question.folder.path });
  };

  private async openFolder(knownFolder?: KnownFolder): Promise<void> {
    if (this.inputs.isDesktopSetupPending()) {
      toast.info(`${FINISHING} You can import a folder when it is ready.`);
      return;
    }
    this.cancel();
    const folder = await this.requestFolder(
      (folders) => folders.pickFolder(knownFolder),
      'Failed to prepare project folder.',
    );
    if (!folder) return;
    const { findProjectIn, openProject } = this.inputs;
    const project = findProjectIn(folder.realPath);
    const movedProject = folder.formerPlace ? findProjectIn(folder.formerPlace) : undefined;
    const name = knownFolder && 'projectName' in knownFolder ? knownFolder.projectName : undefined;
    if (project) openProject(project);
    else if (movedProject) this.question.publish({ kind: 'moved', project: movedProject, folder });
    else if (!folder.hasGit) this.question.publish({ kind: 'missing-git', folder });
    else await this.addChosenFolder(folder, name);
  }

  /**
   * Links the existing project to its new folder and opens it. After an error, the dialog stays open, so that the user
   * can add the folder as a new project.
   */
  openMovedProject = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'moved') return;
    const isLinked = await this.inputs.followProject(question.project, question.folder.path);
    if (isLinked) this.cancel();
  };

  addMovedAsNew = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'moved') return;
    this.cancel();
    await this.addChosenFolder(question.folder);
  };

  /** Creates a repository in the chosen folder, and adds the folder as a project. */
  createRepositoryHere = async (): Promise<void> => {
    const question = this.question.getSnapshot();
    if (question?.kind !== 'missing-git') return;
    this.cancel();
    const answer = await platformService.initGit(question.folder.path);
    if (answer.success) await this.addChosenFolder(question.folder);
    else showAlert(answer.error);
  };

  /**
   * Adds the folder, with or without a setup by an agent. If this computer is still being prepared for agents, only
   * shows a message, and keeps the dialog open, so that the user doesn't have to choose the folder again.
   */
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

  /** If a project's setup was interrupted when the application was closed, starts it again. */
  resumeSetup = async (): Promise<void> => {
    const folderPath = findFolderWithUnfinishedSetup();
    if (folderPath) await this.resume(folderPath);
  };

  /**
   * Creates a project in a new folder and returns the folder's path. Returns null after an error, which the user has
   * already seen.
   */
  createNew = async (
    name: string,
    sourceProvider: SourceStorageProvider | null = null,
  ): Promise<string | null> => {
    if (this.inputs.isDesktopSetupPending()) return null;
    // Creates a web application from a template if projects can be published, and an empty folder otherwise.
    const { isLeanPublishEnabled, isServiceAway } = await deploymentsApi.capabilities();
    if (isServiceAway) {
      showAlert(SERVICE_UNREACHABLE);
      return null;
    }
    const starter = isLeanPublishEnabled ? 'nextjs' : 'scratch';
    const folder = await this.requestFolder(async (folders) => {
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
    const isAdded = await this.add(folder.path, options);
    if (!isAdded) return null;
    this.unused.delete(name);
    return folder.path;
  };

  private resume = (folderPath: string) =>
    this.importFolder(folderPath, { setupDevEnvironment: true, mayReuseSetupChat: true });

  private async addChosenFolder(
    { path: folderPath, isEmpty }: { path: string; isEmpty: boolean },
    displayName?: string,
  ): Promise<void> {
    const nameOption = displayName && { displayName };
    if (isEmpty) await this.importFolder(folderPath, { setupDevEnvironment: false, ...nameOption });
    else this.question.publish({ kind: 'setup', folderPath, ...nameOption });
  }

  /**
   * Asks the main process for a folder. Returns null if the user has canceled, or after an error, which is shown to the
   * user.
   */
  private async requestFolder<
    Answer extends { success: boolean; error?: string; canceled?: boolean },
  >(
    question: (folders: NewProjectFolders) => Promise<Answer>,
    fallback: string,
  ): Promise<Extract<Answer, { success: true }> | null> {
    const folders = getNewProjectFoldersApi();
    const answer = await (folders && question(folders))?.catch((error) => {
      console.error(fallback, error);
    });
    if (answer?.success) return answer as Extract<Answer, { success: true }>;
    if (!answer?.canceled) showAlert(answer?.error || fallback);
    return null;
  }

  private importFolder = (folderPath: string, options: CreateProjectOptions): Promise<boolean> =>
    showMessageIfSlow('Importing the project…', this.add(folderPath, options));

  private async add(folderPath: string, options: CreateProjectOptions): Promise<boolean> {
    try {
      await this.inputs.createProject(folderPath, options);
      return true;
    } catch (error) {
      console.error('Failed to add project:', error);
      if (error instanceof SetupChatError) {
        this.question.publish({ kind: 'late-setup', folderPath, reason: error.message });
        return true;
      }
      showAlert(getFailureMessage(error, 'Failed to add project.'));
      return false;
    }
  }
}
