import { useMemo, useSyncExternalStore } from 'react';
import {
  type ComposerChat,
  type DraftStorageKey,
  useDraftStorageKey,
} from '../conversation/composer-draft-key';
import type { SubmissionInputs } from '../conversation/sending/submission-inputs';
import { usePromptDrafts } from '../services/cloud/account-query-client';
import { AttachmentDrafts, type RestoredAttachment } from './attachment-drafts';
import type { ComposerAttachment } from './composer-attachment';

/** Returns the functions that add, upload and remove the files of a chat's next prompt. */
function attachmentOperations(drafts: AttachmentDrafts, draftKey: DraftStorageKey) {
  const { key } = draftKey;
  const submission: NonNullable<SubmissionInputs['attachments']> = {
    list: () => drafts.list(key),
    prepare: (conversationId, items) => drafts.prepare(conversationId, items),
    markSubmitted: (items) => drafts.markSubmitted(items),
    rollBack: (items) => drafts.rollBack(draftKey.latest(), items),
    clear: (items) => drafts.clear(items),
  };
  const stage = (file: File, isReady = false, source?: ComposerAttachment['_source']) =>
    drafts.stage(key, file, isReady, source);
  return {
    submission,
    /** Adds a file to the composer. Returns its local ID, which all other functions expect. */
    stage,
    startUpload: (conversationId: string, localId: string, keepsStatus = false) =>
      drafts.startUpload(conversationId, localId, keepsStatus),
    failStagedUpload: (localId: string, message: string) =>
      drafts.failStagedUpload(localId, message),
    upload(conversationId: string, file: File): string {
      const localId = stage(file);
      drafts.startUpload(conversationId, localId);
      return localId;
    },
    retry: (conversationId: string, localId: string) => drafts.retry(conversationId, localId),
    remove: (localId: string) => drafts.remove(localId),
    isLeaving: drafts.isLeaving,
    restoreQueued: (conversationId: string, files: readonly RestoredAttachment[]) =>
      drafts.restoreQueued(key, conversationId, files),
  };
}

/**
 * Provides the files that are attached to a chat's next prompt. `submission` contains the functions that are called
 * when the prompt is sent.
 */
export function useAttachments(chat: ComposerChat) {
  const drafts = usePromptDrafts(AttachmentDrafts);
  const place = useDraftStorageKey(chat, drafts.move);
  const held = useSyncExternalStore(drafts.subscribe, drafts.getSnapshot);
  const operations = useMemo(() => attachmentOperations(drafts, place), [drafts, place]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `drafts.list` returns a new result when `held` changes
  const attachments = useMemo(() => drafts.list(place.key), [drafts, place.key, held]);
  return useMemo(() => ({ ...operations, attachments }), [operations, attachments]);
}
