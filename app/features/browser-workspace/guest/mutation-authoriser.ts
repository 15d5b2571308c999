import type { GuestEndpoint } from '../../../shell/page/guest-transport';
import { BROWSER_MUTATION_AUTH_CHANNEL } from '../contract/browser-workspace';

export interface MutationAuthoriser {
  /** Whether the call of a tool that has this token may change the page now. */
  authorize(token: string): boolean;
}

declare global {
  // Only the world of our own scripts has it; the page's own scripts can't reach it.
  var __vostrelMutation: MutationAuthoriser | undefined;
}

export function provideMutationAuthoriser(endpoint: GuestEndpoint): void {
  globalThis.__vostrelMutation = {
    authorize(token) {
      try {
        return endpoint.requestSynchronously(BROWSER_MUTATION_AUTH_CHANNEL.name, token) === true;
      } catch {
        return false;
      }
    },
  };
}
