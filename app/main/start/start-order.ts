import { applicationRequests, cloudServiceLease } from '../application/service';
import { backendLifecycle, desktopSetup } from '../backend/service';
import { headlessControl, mockedRuntime } from '../development/service';
import {
  filePreview,
  fileWatch,
  git,
  projectAccess,
  projectRoots,
  projectShell,
  projectWatch,
} from '../projects/service';
import {
  deviceIdentity,
  sessionRequests,
  sessionStorage,
  sessionSupervisor,
} from '../session/service';
import { signIn } from '../sign-in/service';

/** What the application is made of, in the order in which it is built. */
export const SERVICES = {
  cloudServiceLease,
  git,
  projectRoots,
  sessionStorage,
  desktopSetup,
  backendLifecycle,
  sessionSupervisor,
  sessionRequests,
  fileWatch,
  projectShell,
  projectWatch,
  signIn,
  projectAccess,
  deviceIdentity,
  // Takes over channels of the services above.
  mockedRuntime,
  filePreview,
  applicationRequests,
  headlessControl,
};
