import { useEffect, useSyncExternalStore } from 'react';

/** The first line of a new chat's first prompt is its name until it has a title. */

const MAX_CHARS = 160;

const previews = new Map<string, string>();
const listeners = new Set<() => void>();

const storageKey = (conversationId: string) => `vostrel:chat-prompt-preview:${conversationId}`;

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function tellListeners() {
  for (const listener of [...listeners]) listener();
}

function readPreview(conversationId: string): string | null {
  const held = previews.get(conversationId);
  if (held) return held;
  try {
    return sessionStorage.getItem(storageKey(conversationId));
  } catch {
    return null;
  }
}

function forgetPreview(conversationId: string): void {
  if (readPreview(conversationId) === null) return;
  previews.delete(conversationId);
  try {
    sessionStorage.removeItem(storageKey(conversationId));
  } catch {
    // Then it was never stored.
  }
  tellListeners();
}

export function rememberPromptPreview(conversationId: string, prompt: string): void {
  const line = prompt.trim().split(/\r|\n/, 1)[0]?.trim();
  if (!line || readPreview(conversationId) !== null) return;
  const preview = line.length > MAX_CHARS ? `${line.slice(0, MAX_CHARS)}…` : line;
  previews.set(conversationId, preview);
  try {
    sessionStorage.setItem(storageKey(conversationId), preview);
  } catch {
    // It then lasts as long as the page.
  }
  tellListeners();
}

export function usePromptPreview(
  conversationId: string,
  title: string | null | undefined,
): string | null {
  const preview = useSyncExternalStore(subscribe, () => readPreview(conversationId));
  useEffect(() => {
    if (title) forgetPreview(conversationId);
  }, [conversationId, title]);
  return title ? null : preview;
}
