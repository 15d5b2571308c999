/*
 * Lets the window read and change the diagnostics consent through two channels, and returns the
 * function that removes both handlers.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { diagnosticsChannels } from '../../shared/channels/diagnostics';
import type { ChannelRegistry, Unsubscribe } from '../../shell';
import type { DiagnosticsConsentController } from './diagnostics-consent-controller';

export function setupDiagnosticsIpc(
  channels: ChannelRegistry,
  controller: Pick<DiagnosticsConsentController, 'getConsent' | 'setConsent'>,
): Unsubscribe {
  const cleanUps = new CleanUps();
  // Only the boolean `true` turns sharing on. Any other value, such as 1, reaches the controller
  // as false.
  cleanUps.add(
    channels.handle(diagnosticsChannels.getConsent, () => controller.getConsent()),
    channels.handle(diagnosticsChannels.setConsent, (_sender, enabled) =>
      controller.setConsent(enabled === true),
    ),
  );
  return cleanUps.run;
}
