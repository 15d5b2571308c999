import { applicationRequests, cloudServiceLease } from '../application/service';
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
} from '../backend/service';
import {
  browserAnnotations,
  browserWorkspaceRequests,
  browserWorkspaces,
} from '../browser/service';
import {
  accountCredentials,
  credentialRequests,
  providerSignInRequests,
} from '../credentials/service';
import {
  codeBackups,
  credentialBroker,
  custodyClient,
  custodyRequests,
  managedGitConnection,
} from '../custody/service';
import { headlessControl, mockedRuntime } from '../development/service';
import { diagnosticsConsent, diagnosticsSharing, sidecarLog } from '../diagnostics/service';
import { pullRequests } from '../git/pull-requests';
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
} from '../git/service';
import { github, githubCommandSignIn, githubRequests } from '../github/service';
import { googleDrive, googleDriveRequests } from '../google-drive/service';
import { cloudPreviewRequests, cloudPreviews, runtimeHandoff } from '../handoff/service';
import { keptTexts } from '../kept-texts/service';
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
} from '../projects/service';
import { providerRuntimes } from '../provider-runtimes/service';
import { deploymentTools, publisherOptions, publishingRequests } from '../publishing/service';
import { agentRepositories, repositorySessions } from '../repositories/service';
import {
  deviceRegistration,
  sessionRequests,
  sessionStorage,
  sessionSupervisor,
} from '../session/service';
import { signIn } from '../sign-in/service';
import { updates } from '../updates/service';
import { wireframePreviews } from '../wireframes/service';

/** What the application is made of, in the order in which it is built. */
export const SERVICES = {
  cloudServiceLease,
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
  // Takes over channels of the services above.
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
