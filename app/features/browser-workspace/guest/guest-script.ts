/**
 * Runs in each document of the in-app browser before the page's own scripts, in a world that they
 * cannot enter.
 */
import { getGuestEndpoint } from '../../../shell/page/guest-transport';
import { BROWSER_WORKSPACE_GUEST_CHANNELS } from '../contract/browser-workspace';
import { provideAnnotations } from './annotations/provide-annotations';
import { provideMutationAuthoriser } from './mutation-authoriser';
import { provideWrittenFields } from './written-fields';

const endpoint = getGuestEndpoint();
provideMutationAuthoriser(endpoint);
provideWrittenFields();
// Before what follows: a press that marks something is not announced.
provideAnnotations(endpoint);

const tell = (interaction: 'pointer' | 'scroll') => (event: Event) => {
  // A page must not speak for its user.
  if (event.isTrusted) {
    endpoint.messageToHost(BROWSER_WORKSPACE_GUEST_CHANNELS.interaction, interaction);
  }
};
window.addEventListener('pointerdown', tell('pointer'), true);
window.addEventListener('wheel', tell('scroll'), { capture: true, passive: true });
