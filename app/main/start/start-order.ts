import { applicationRequests, cloudServiceLease } from '../application/service';
import {
  backendLifecycle,
  conversations,
  desktopSetup,
  desktopTools,
  mainBackendRequests,
  openPermissionPrompts,
  permissions,
  stackCatalog,
} from '../backend/service';
import { headlessControl, mockedRuntime } from '../development/service';
import {
  git,
  gitActions,
  gitContext,
  gitDiffs,
  gitFileActions,
  gitWorktrees,
} from '../git/service';
import {
  filePreview,
  fileWatch,
  projectAccess,
  projectCalls,
  projectRoots,
  projectShell,
  projectWatch,
} from '../projects/service';
import {
  deviceIdentity,
  deviceRegistration,
  sessionRequests,
  sessionStorage,
  sessionSupervisor,
} from '../session/service';
import { signIn } from '../sign-in/service';

/** What the application is made of, in the order in which it is built. */
export const SERVICES = {
  cloudServiceLease,
  git,
  stackCatalog,
  projectRoots,
  gitContext,
  sessionStorage,
  desktopSetup,
  permissions,
  desktopTools,
  backendLifecycle,
  sessionSupervisor,
  conversations,
  projectCalls,
  sessionRequests,
  fileWatch,
  gitDiffs,
  gitFileActions,
  gitActions,
  projectShell,
  projectWatch,
  signIn,
  projectAccess,
  gitWorktrees,
  deviceRegistration,
  deviceIdentity,
  mainBackendRequests,
  openPermissionPrompts,
  // Takes over channels of the services above.
  mockedRuntime,
  filePreview,
  applicationRequests,
  headlessControl,
};
