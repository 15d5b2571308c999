import type { ShellDialogs, ShellWindow } from '../../../../shell';
import type { SyncedProject } from '../github-sync/github-sync';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import type { ProjectRootRegistry, RememberOptions } from '../roots/project-root-registry';
import type { MaterializeStarter } from '../starters/starter-source';
import type { CommitDrafts } from '../workspace/actions/draft-commit';
import type { ProjectChats } from './bring-chats-along';
import type { GitHubAccess } from './github-connection';

/** Who this computer is, and who is signed in on it. */
interface DeviceSession {
  getMachineId(): string;
  getDeviceName(): string;
  getUserId(): string | null;
  getSessionId(): string | null;
}

/** The link to the agent runtime, as far as folders concern it. */
interface RuntimeSession {
  getSessionStorage(): DeviceSession | null;
  getRuntimeSessionIdentity(): { runtimeId: string; generation: number } | null;
}

/** The trusted folders, and the ways in which one becomes trusted. */
export interface ProjectRoots {
  registry: Pick<ProjectRootRegistry, 'generation'>;
  /** False when nobody could tell which folders the account has here. */
  areKnown(): Promise<boolean>;
  authorize: AuthorizeProjectRoot;
  remember(path: string, options?: RememberOptions): Promise<boolean>;
  /** Opens the folder to the agents, too. */
  register(path: string, generation: number): Promise<unknown>;
  rememberWorktrees(path: string, generation: number): Promise<string[]>;
}

export interface CheckoutServices {
  apiBaseUrl: string;
  homeFolder: string;
  /** By which Vostrel signs git in, also in checkouts that come here again. */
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
  /** Null for whatever the cloud service does not answer. */
  readProjectSource: (projectId: string) => Promise<SyncedProject | null>;
  /** Whether Vostrel Git is offered; without it projects are kept here or on GitHub. */
  isManagedSourceAvailable?: () => Promise<boolean>;
  /** The projects' chats, which work in their folders. */
  chats?: ProjectChats;
  /** Without it new projects are empty. */
  materializeStarter?: MaterializeStarter;
}
