import { addToKnownCloudPreviewDomains } from './cloud-preview-hosts';

export interface CloudPreviewEntry {
  /** The address in the sandbox itself, such as `http://localhost:3000`, which the agent uses. */
  expectedUrl: string;
  /** The preview's public address. */
  previewUrl: string;
}

const entries = new Map<string, CloudPreviewEntry>();
const listeners = new Set<() => void>();
let revision = 0;

function notifyListeners(): void {
  revision++;
  for (const listener of Array.from(listeners)) listener();
}

export const getCloudPreview = (conversationId: string) => entries.get(conversationId);
/** A number that increases with every change, so that components can detect changes. */
export const getCloudPreviewListVersion = (): number => revision;

export function subscribeToCloudPreviews(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export function registerCloudPreview(conversationId: string, entry: CloudPreviewEntry): void {
  addToKnownCloudPreviewDomains(entry.previewUrl);
  const knownPreview = entries.get(conversationId);
  if (
    knownPreview?.expectedUrl === entry.expectedUrl &&
    knownPreview.previewUrl === entry.previewUrl
  )
    return;
  entries.set(conversationId, entry);
  notifyListeners();
}

/** Removes the chat's preview. If `previewUrl` is given, only removes a preview with this address. */
export function unregisterCloudPreview(conversationId: string, previewUrl?: string): void {
  const knownPreview = entries.get(conversationId);
  if (!knownPreview || (previewUrl && knownPreview.previewUrl !== previewUrl)) return;
  entries.delete(conversationId);
  notifyListeners();
}
