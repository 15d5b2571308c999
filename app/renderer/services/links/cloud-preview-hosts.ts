import { windowSettings } from '../session/window-settings';

/** Which addresses show a program that runs in a conversation's cloud sandbox. */

/** Where the sandboxes' provider shows their ports. */
const SANDBOX_DOMAINS = ['proxy.daytona.work', 'daytonaproxy01.net'];
const SANDBOX_LABEL = /^\d{1,5}-[a-z0-9_-]+$/;
const PREVIEW_LABEL = /^preview-[0-9a-f]{32}$/;

/** The service's own domains: those of the settings, and those that it has used since. */
const cloudPreviewDomains = new Set(windowSettings.cloudPreviewDomains);

function splitHost(host: string): [label: string, domain: string] {
  const dot = host.indexOf('.');
  return dot === -1 ? [host, ''] : [host.slice(0, dot), host.slice(dot + 1)];
}

/** A preview that the service told of shows under which domain it keeps them. */
export function learnPreviewDomain(previewUrl: string): void {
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
