import { useSyncExternalStore } from 'react';
import {
  readComposerDrafts,
  readSessionComposerDrafts,
  withComposerDraft,
  writeComposerDrafts,
  writeSessionComposerDrafts,
} from '../services/navigation/composer-drafts';
import { createSnapshotStore } from '../services/snapshot-store';

/** Texts that were begun and not sent. They outlive the page that they were written on. */
const drafts = createSnapshotStore({ ...readComposerDrafts(), ...readSessionComposerDrafts() });

export function setDraft(scopeKey: string, text: string): void {
  drafts.publish((held) => withComposerDraft(held, scopeKey, text));
  writeComposerDrafts(drafts.getSnapshot());
  writeSessionComposerDrafts(drafts.getSnapshot());
}

/** Before what was written since then. */
export function restoreDraft(scopeKey: string, text: string): void {
  const since = drafts.getSnapshot()[scopeKey];
  setDraft(scopeKey, since ? `${text}\n\n${since}` : text);
}

export const useDraft = (scopeKey: string): string =>
  useSyncExternalStore(drafts.subscribe, () => drafts.getSnapshot()[scopeKey] ?? '');
