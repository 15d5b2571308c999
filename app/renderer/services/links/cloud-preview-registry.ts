import { learnPreviewDomain } from './cloud-preview-hosts';

export interface CloudPreviewEntry {
  /** The local address that the agent works with. */
  expectedUrl: string;
  /** The same preview as the cloud shows it. */
  previewUrl: string;
}

const entries = new Map<string, CloudPreviewEntry>();
const listeners = new Set<() => void>();
let revision = 0;

function changed(): void {
  revision++;
  for (const listener of Array.from(listeners)) listener();
}

export const cloudPreviewOf = (conversationId: string) => entries.get(conversationId);
/** Rises with every change. */
export const cloudPreviewRevision = () => revision;

export function subscribeToCloudPreviews(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export function registerCloudPreview(conversationId: string, entry: CloudPreviewEntry): void {
  learnPreviewDomain(entry.previewUrl);
  const known = entries.get(conversationId);
  if (known?.expectedUrl === entry.expectedUrl && known.previewUrl === entry.previewUrl) return;
  entries.set(conversationId, entry);
  changed();
}

/** With an address, only the entry that still has it. */
export function unregisterCloudPreview(conversationId: string, previewUrl?: string): void {
  const known = entries.get(conversationId);
  if (!known || (previewUrl && known.previewUrl !== previewUrl)) return;
  entries.delete(conversationId);
  changed();
}
