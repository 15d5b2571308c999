import type { SourceStorageProvider } from '../../project-source/contract/custody';
import type { ForgeCustodyCapability } from '../../project-source/main/custody/forge-custody-client';
import type { GitHubCommands } from '../../project-source/main/custody/github/github-commands';
import type { GetManagedGitConnection } from '../../project-source/main/custody/managed-connection';
import type { PortablePreviewConfig } from '../contract/runtime-handoff';
import type { AccountOptions } from './handoff-account';
import type { CloudLocalCheckout } from './local-checkout';

export interface RepositoryLink {
  projectId: string;
  projectName: string;
  projectPath: string;
  /** The owner and name on GitHub, separated by a slash. */
  repository: string;
  githubToken: string;
  assertCurrent: () => void;
}

/** The settings and functions of the application that handoffs need. */
export interface RuntimeHandoffIpcOptions extends AccountOptions {
  apiBaseUrl: string;
  /** The folder with records about chats that are moved between this computer and the cloud. */
  gitStateDirectory: string;
  getSourceStorageProvider: () => Promise<SourceStorageProvider>;
  isProjectRootRegistered: (path: string) => boolean;
  /** Returns the checkout in which the chat works on this computer, or null. */
  getProjectPathForConversation: (conversationId: string) => Promise<string | null>;
  githubCommands: GitHubCommands;
  readCustody: () => Promise<ForgeCustodyCapability>;
  getManagedConnection: GetManagedGitConnection;
  registerProjectRepository: (link: RepositoryLink) => Promise<void>;
  captureLocalPreviewConfig: (
    conversationId: string,
    projectPath: string,
  ) => Promise<PortablePreviewConfig | null>;
  captureCloudPreviewConfig: (conversationId: string) => Promise<PortablePreviewConfig | null>;
  restoreLocalPreviewConfig: (
    conversationId: string,
    projectPath: string,
    config: PortablePreviewConfig,
  ) => Promise<void>;
  prepareCloudHandoffCredentials: (
    originRuntimeId: string,
    conversationId: string,
    projectPath: string,
  ) => Promise<void>;
  localCheckout: CloudLocalCheckout;
}

export const NOT_REGISTERED =
  'This folder is not registered as a project in Vostrel. Open it as a project, then try again.';
