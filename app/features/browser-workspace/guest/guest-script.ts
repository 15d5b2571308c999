/**
 * Runs in each document of the built-in browser before the page's own scripts, in an isolated world that they can't
 * access.
 */
import { getGuestPageConnection } from '../../../shell/page/guest-transport';
import { BROWSER_WORKSPACE_GUEST_CHANNELS } from '../contract/browser-workspace';
import { setUpAnnotations } from './annotations/provide-annotations';
import { startTrackingUnsavedPageInput } from './edited-fields';
import { definePageEditPermissionCheck } from './mutation-authorizer';

const endpoint = getGuestPageConnection();
definePageEditPermissionCheck(endpoint);
startTrackingUnsavedPageInput();
// Must come before the listeners below, so that a click that annotates something isn't reported to the window.
setUpAnnotations(endpoint);

const reportInteraction = (interaction: 'pointer' | 'scroll') => (event: Event) => {
  // Ignores events that the page's scripts have created.
  if (event.isTrusted) {
    endpoint.messageToHost(BROWSER_WORKSPACE_GUEST_CHANNELS.interaction, interaction);
  }
};
window.addEventListener('pointerdown', reportInteraction('pointer'), true);
window.addEventListener('wheel', reportInteraction('scroll'), { capture: true, passive: true });
