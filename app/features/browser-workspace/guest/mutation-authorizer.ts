import type { GuestEndpoint } from '../../../shell/page/guest-transport';
import { BROWSER_MUTATION_AUTH_CHANNEL } from '../contract/browser-workspace';

export interface MutationAuthorizer {
  /** Returns whether the tool call with this token may change the page now. */
  authorize(token: string): boolean;
}

declare global {
  // Defined in the isolated world of Vostrel's own scripts, which the page's scripts can't access.
  var __vostrelMutation: MutationAuthorizer | undefined;
}

export function exposePageEditPermissionCheck(mainProcess: GuestEndpoint): void {
  globalThis.__vostrelMutation = {
    authorize(token) {
      try {
        return mainProcess.requestSynchronously(BROWSER_MUTATION_AUTH_CHANNEL.name, token) === true;
      } catch {
        return false;
      }
    },
  };
}
