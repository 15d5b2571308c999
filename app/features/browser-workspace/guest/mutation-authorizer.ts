import type { GuestEndpoint } from '../../../shell/page/guest-transport';
import { BROWSER_MUTATION_AUTH_CHANNEL } from '../contract/browser-workspace';

export interface MutationAuthorizer {
  /** Returns whether the tool call with this token may change the page now. */
  authorize(token: string): boolean;
}

declare global {
  // Authorizes changes to the page. Exists only in Vostrel's isolated world, out of reach of the page's scripts.
  var __vostrelMutation: MutationAuthorizer | undefined;
}

export function definePageEditPermissionCheck(mainProcess: GuestEndpoint): void {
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
