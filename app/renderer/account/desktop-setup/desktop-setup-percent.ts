import type { DesktopSetupStatus } from '../../../shared/channels/desktop-setup';

/** Returns the download progress of the agents' programs in percent, or null while it is unknown. */
export function desktopSetupPercent({ phase, providers }: DesktopSetupStatus): number | null {
  if (phase === 'ready') return 100;
  if (phase === 'retrying' || phase === 'error') return null;
  const downloads = [providers.claude, providers.codex];
  let received = 0;
  let total = 0;
  for (const download of downloads) {
    if (!download || download.total <= 0) return null;
    received += Math.min(download.received, download.total);
    total += download.total;
  }
  return Math.floor((received * 100) / total);
}
