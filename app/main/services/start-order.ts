import { applicationRequests, cloudServiceFailure, cloudServiceLease } from './application';
import {
  backendLifecycle,
  conversations,
  desktopSetup,
  desktopTools,
  mainBackendRequests,
  openPermissionPrompts,
  permissions,
  runtimeEnvironment,
  stackCatalog,
  wakeRecovery,
} from './backend';
import { browserAnnotations, browserWorkspaceRequests, browserWorkspaces } from './browser';
import { accountCredentials, credentialRequests, providerSignInRequests } from './credentials';
import {
  codeBackups,
  credentialBroker,
  custodyClient,
  custodyRequests,
  managedGitConnection,
} from './custody';
import { headlessControl, mockedRuntime } from './development';
import { diagnosticsConsent, diagnosticsSharing, sidecarLog } from './diagnostics';
import {
  dueMerges,
  git,
  gitActions,
  gitContext,
  gitDiffs,
  gitFileActions,
  gitWork,
  gitWorktrees,
  hostOperations,
} from './git';
import { github, githubCommandSignIn, githubRequests } from './github';
import { googleDrive, googleDriveRequests } from './google-drive';
import { cloudPreviewRequests, cloudPreviews, runtimeHandoff } from './handoff';
import { keptTexts } from './kept-texts';
import {
  checkoutServices,
  filePreview,
  fileWatch,
  projectAccess,
  projectCalls,
  projectCheckouts,
  projectRoots,
  projectShell,
  projectWatch,
  runtimeProjectRoots,
} from './projects';
import { providerRuntimes } from './provider-runtimes';
import { deploymentTools, publisherOptions, publishingRequests } from './publishing';
import { pullRequests } from './pull-requests';
import { agentRepositories, repositorySessions } from './repositories';
import { deviceRegistration, sessionRequests, sessionStorage, sessionSupervisor } from './session';
import { signIn } from './sign-in';
import { updates } from './updates';
import { wireframePreviews } from './wireframes';

/** All services of the main process, in the order in which they are created. */
export const SERVICES = {
  cloudServiceLease,
  cloudServiceFailure,
  keptTexts,
  git,
  stackCatalog,
  projectRoots,
  browserWorkspaces,
  sessionStorage,
  desktopSetup,
  providerRuntimes,
  permissions,
  googleDrive,
  agentRepositories,
  deploymentTools,
  desktopTools,
  runtimeEnvironment,
  accountCredentials,
  sidecarLog,
  backendLifecycle,
  sessionSupervisor,
  diagnosticsSharing,
  diagnosticsConsent,
  projectCalls,
  projectAccess,
  custodyClient,
  credentialBroker,
  managedGitConnection,
  codeBackups,
  custodyRequests,
  github,
  githubRequests,
  githubCommandSignIn,
  repositorySessions,
  sessionRequests,
  credentialRequests,
  providerSignInRequests,
  fileWatch,
  gitDiffs,
  gitFileActions,
  projectShell,
  projectWatch,
  signIn,
  googleDriveRequests,
  runtimeProjectRoots,
  pullRequests,
  gitContext,
  conversations,
  gitWork,
  gitWorktrees,
  dueMerges,
  publisherOptions,
  publishingRequests,
  hostOperations,
  wakeRecovery,
  deviceRegistration,
  checkoutServices,
  gitActions,
  projectCheckouts,
  mainBackendRequests,
  openPermissionPrompts,
  // Must come after the services above, because it replaces some of their request handlers with simulated ones.
  mockedRuntime,
  filePreview,
  wireframePreviews,
  browserWorkspaceRequests,
  browserAnnotations,
  cloudPreviews,
  cloudPreviewRequests,
  runtimeHandoff,
  updates,
  applicationRequests,
  headlessControl,
};
