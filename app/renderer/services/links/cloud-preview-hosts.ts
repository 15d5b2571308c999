import { windowSettings } from '../session/window-settings';

/** Recognizes the addresses of programs that run in a chat's cloud sandbox. */

/** The domains under which the sandbox provider publishes the ports of the sandboxes. */
const SANDBOX_DOMAINS = ['proxy.daytona.work', 'daytonaproxy01.net'];
const SANDBOX_LABEL = /^\d{1,5}-[a-z0-9_-]+$/;
const PREVIEW_LABEL = /^preview-[0-9a-f]{32}$/;

/**
 * The domains of the cloud service's own previews: those from the settings, and those of all previews that the service
 * has reported.
 */
const cloudPreviewDomains = new Set(windowSettings.cloudPreviewDomains);

function splitHost(host: string): [label: string, domain: string] {
  const dot = host.indexOf('.');
  return dot === -1 ? [host, ''] : [host.slice(0, dot), host.slice(dot + 1)];
}

/**
 * After the cloud service has reported a preview, adds its domain, so that other links to this domain are recognized as
 * previews.
 */
export function addToKnownCloudPreviewDomains(previewUrl: string): void {
  if (!URL.canParse(previewUrl)) return;
  const { protocol, hostname } = new URL(previewUrl);
  const [label, domain] = splitHost(hostname);
  if (protocol === 'https:' && PREVIEW_LABEL.test(label) && domain) cloudPreviewDomains.add(domain);
}

export function isCloudPreviewUrl({ protocol, username, password, port, hostname }: URL): boolean {
  if (protocol !== 'https:' || username || password || port) return false;
  const [label, domain] = splitHost(hostname);
  return (
    (SANDBOX_LABEL.test(label) && SANDBOX_DOMAINS.includes(domain)) ||
    (PREVIEW_LABEL.test(label) && cloudPreviewDomains.has(domain))
  );
}
