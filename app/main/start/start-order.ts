import { applicationRequests, cloudServiceLease } from '../application/service';
import { backendLifecycle, desktopSetup } from '../backend/service';
import { headlessControl, mockedRuntime } from '../development/service';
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
  sessionStorage,
  desktopSetup,
  backendLifecycle,
  sessionSupervisor,
  sessionRequests,
  signIn,
  deviceIdentity,
  // Takes over channels of the services above.
  mockedRuntime,
  applicationRequests,
  headlessControl,
};
