import { setTimeout as delay } from 'node:timers/promises';
import type { DesktopSetupPhase, DesktopSetupStatus } from '../../shared/channels/desktop-setup';
import { type InstallerOptions, ProviderRuntimeInstaller } from './provider-runtime-installer';

const RETRY_MS = 30_000;

/**
 * Returns a string that changes only if the window would display the status differently. Other changes aren't sent to
 * the window.
 */
const fingerprint = ({ phase, providers }: DesktopSetupStatus) =>
  JSON.stringify([
    phase,
    ...Object.entries(providers).map(([name, { phase: step, received, total }]) => [
      name,
      step,
      total > 0 ? Math.floor((received * 100) / total) : null,
    ]),
  ]);

export interface ProviderSetupOptions extends Omit<InstallerOptions, 'onProgress'> {
  onStatus: (status: DesktopSetupStatus) => void;
  retryMs?: number;
}

/** Tries to install the agents' programs until that succeeds. Returns null if the application quits first. */
export async function setupProviderRuntimes({
  onStatus,
  retryMs = RETRY_MS,
  ...options
}: ProviderSetupOptions): Promise<Record<string, string> | null> {
  const { signal } = options;
  let providers: DesktopSetupStatus['providers'] = {};
  let published = '';
  const publish = (phase: DesktopSetupPhase) => {
    const status = { phase, providers };
    const next = fingerprint(status);
    if (next === published || signal.aborted) return;
    published = next;
    onStatus(status);
  };
  const installer = new ProviderRuntimeInstaller({
    ...options,
    onProgress(provider, progress) {
      providers = { ...providers, [provider]: progress };
      const steps = Object.values(providers).map(({ phase }) => phase);
      if (steps.includes('Downloading')) publish('downloading');
      else publish(steps.includes('Installing') ? 'installing' : 'checking');
    },
  });
  while (!signal.aborted) {
    publish('checking');
    try {
      const environment = await installer.ensure();
      publish('starting');
      return environment;
    } catch (error) {
      if (signal.aborted) return null;
      const what = '[provider-setup] Background download failed; retrying in 30 seconds:';
      console.warn(what, error);
      publish('retrying');
      await delay(retryMs, undefined, { signal, ref: false }).catch(() => {});
      providers = {};
    }
  }
  return null;
}
