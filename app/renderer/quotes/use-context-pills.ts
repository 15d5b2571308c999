/*
 * Connects the composer to the stored context items of a chat. `useContextPills` gets the chat's
 * draft key, subscribes to the store and returns the current items together with the operations
 * from `pillOperations`. These operations read the store when they are called, not the rendered
 * items, so several calls in a row build on each other. On sending, items are reserved and removed
 * from the list, and later settled with or without being restored.
 */
import { useMemo, useSyncExternalStore } from 'react';
import {
  type ComposerChat,
  type DraftStorageKey,
  useDraftStorageKey,
} from '../conversation/composer-draft-key';
import { buildAssistantResponseContext } from '../conversation/pills/assistant-response-pill';
import {
  addAnnotation,
  addSelectedText,
  type ComposerPills,
  changeAnnotation,
  changeAnnotationComment,
  updateCommentOnSelectedText,
} from '../conversation/pills/composer-pills';
import type {
  BrowserAnnotationPill,
  ContextPill,
  SelectedTextPill,
} from '../conversation/pills/context-pill';
import type { SubmissionInputs } from '../conversation/sending/submission-inputs';
import { usePromptDrafts } from '../services/cloud/account-query-client';
import { ContextPillDrafts } from './context-pill-drafts';

function pillOperations(drafts: ContextPillDrafts, draftKey: DraftStorageKey) {
  const { key } = draftKey;
  /**
   * Applies a change to the context items. `withChange` returns null if the items would exceed a limit. In that case,
   * nothing changes and the result is false.
   */
  const change = (withChange: (held: ComposerPills) => ContextPill[] | null): boolean => {
    const pills = withChange(drafts.at(key));
    if (pills) drafts.set(key, pills);
    return pills !== null;
  };
  // IDs that aren't in the list are ignored. Filtering can't return null, so the result is true
  // even if nothing was removed.
  const remove = (ids: string[]) =>
    change(({ pills }) => pills.filter(({ id }) => !ids.includes(id)));

  const submission: NonNullable<SubmissionInputs['pills']> = {
    list: () => drafts.at(key).pills,
    remove,
    reserve: (group) => drafts.reserve(key, group),
    // The key is looked up at this moment instead of using `key`, because a new chat can become a
    // saved one while its prompt is being sent. Restored items then go to the draft's current
    // place. Null means that the group isn't put back.
    settle: (group, { restore }) => drafts.settle(group, restore ? draftKey.latest() : null),
    quoteAnswer: buildAssistantResponseContext,
  };
  return {
    submission,
    // The reserved items are kept in groups, so `[[a, b], [c]]` becomes `[a, b, c]`.
    reserved: () => drafts.at(key).reserved.flat(),
    // A function receives the items stored at the time of the call, while an array replaces them
    // regardless of what was there.
    setContextPills: (next: ContextPill[] | ((held: ContextPill[]) => ContextPill[])) =>
      change(({ pills }) => (next instanceof Function ? next(pills) : next)),
    addSelectedTextPill: (pill: SelectedTextPill) =>
      change((current) => addSelectedText(current, pill)),
    updateSelectedTextComment: (id: string, comment: string) =>
      change((current) => updateCommentOnSelectedText(current, id, comment)),
    addBrowserAnnotation: (pill: BrowserAnnotationPill) =>
      change((current) => addAnnotation(current, pill)),
    keepUnfinishedAnnotation: (pill: BrowserAnnotationPill | null) =>
      drafts.keepUnfinished(key, pill),
    updateBrowserAnnotationComment: (annotationId: string, comment: string) =>
      change((current) => changeAnnotationComment(current, annotationId, comment)),
    patchBrowserAnnotation: (id: string, changes: Partial<BrowserAnnotationPill>) =>
      change((current) => changeAnnotation(current, id, changes)),
    removeContextPill: (id: string) => remove([id]),
  };
}

/**
 * Returns the context items of the prompt that the user is writing, with functions to change them. `submission`
 * contains the functions that must be called when the prompt is sent.
 */
export function useContextPills(chat: ComposerChat) {
  const drafts = usePromptDrafts(ContextPillDrafts);
  const draftKey = useDraftStorageKey(chat, drafts.move);
  // React compares snapshots by identity, so `drafts.at` has to return the same object until
  // something changes. A new object on each call would cause endless rendering.
  const { pills, reserved } = useSyncExternalStore(drafts.subscribe, () => drafts.at(draftKey.key));
  const operations = useMemo(() => pillOperations(drafts, draftKey), [drafts, draftKey]);
  // `flat` creates a new array each time. The memo keeps the result identical between renders, so
  // that effects and memos depending on it don't run needlessly.
  return useMemo(
    () => ({ ...operations, contextPills: pills, reservedContextPills: reserved.flat() }),
    [operations, pills, reserved],
  );
}
