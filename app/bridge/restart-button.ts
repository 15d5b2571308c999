import { applicationChannels } from '../shared/channels/application';
import { RESTART_BUTTON_ID } from '../shared/recovery-page';
import { type BridgeEndpoint, sendRequest } from './endpoint';

/** Makes the restart button work on the page that is shown after a crash, which has no script of its own. */
export function enableRestartButton(endpoint: BridgeEndpoint, document: Document): void {
  document.addEventListener('DOMContentLoaded', () => {
    if (!document.URL.startsWith('data:text/html')) return;
    document.getElementById(RESTART_BUTTON_ID)?.addEventListener('click', () => {
      sendRequest(endpoint, applicationChannels.restart).catch(() => {});
    });
  });
}
