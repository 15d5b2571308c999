import type { ShellDialogs, ShellWindow } from '../../../../shell';
import type { SyncedProject } from '../github-sync/github-sync';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import type { ProjectRootRegistry, RememberOptions } from '../roots/project-root-registry';
import type { MaterializeStarter } from '../starters/starter-source';
import type { CommitDrafts } from '../workspace/actions/suggest-commit-message';
import type { GitHubAccess } from './github-connection';
import type { ProjectChats } from './moved-project-chats';

/** This computer's identity, and the user who is signed in on it. */
interface DeviceSession {
  getMachineId(): string;
  getDeviceName(): string;
  getUserId(): string | null;
  getSessionId(): string | null;
}

/** The current session of the agent runtime. It identifies the runtime, this computer and the signed-in user. */
interface RuntimeSession {
  getSessionStorage(): DeviceSession | null;
  getRuntimeSessionIdentity(): { runtimeId: string; generation: number } | null;
}

/** The trusted folders, and the functions that make a folder trusted. */
export interface ProjectRoots {
  registry: Pick<ProjectRootRegistry, 'generation'>;
  /** Waits until the account's folders on this computer have been loaded. Returns false if that failed. */
  waitUntilLoaded(): Promise<boolean>;
  authorize: AuthorizeProjectRoot;
  remember(path: string, options?: RememberOptions): Promise<boolean>;
  /** Trusts a folder and also gives the agent runtime access to it. */
  register(path: string, generation: number): Promise<unknown>;
  rememberWorktrees(path: string, generation: number): Promise<string[]>;
}

export interface CheckoutServices {
  apiBaseUrl: string;
  homeFolder: string;
  /** The `credential.helper` setting by which git signs in to Vostrel Git. */
  credentialHelper: string;
  dialogs: Pick<ShellDialogs, 'chooseFolder' | 'showMessage'>;
  getMainWindow: () => ShellWindow | null;
  deviceSession: DeviceSession;
  getBackend: () => RuntimeSession | null;
  getCheckoutLinkAuth: () => { accessToken: string; accountId: string } | null;
  getAccessToken: () => Promise<string | null>;
  registerDesktopDevice: () => Promise<void>;
  roots: ProjectRoots;
  github?: GitHubAccess;
  commitDrafts: CommitDrafts;
  /** Returns null if the cloud service doesn't respond. */
  readProjectSource: (projectId: string) => Promise<SyncedProject | null>;
  /** Returns whether Vostrel Git is available. Otherwise code is only stored on this computer or on GitHub. */
  isManagedSourceAvailable?: () => Promise<boolean>;
  /** The projects' chats, which have to be updated when a project folder moves. */
  chats?: ProjectChats;
  /** Creates the files of a project starter. If absent, only empty projects can be created. */
  materializeStarter?: MaterializeStarter;
}
