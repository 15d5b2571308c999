/*
 * Checks that annotations and their screenshots survive a restart together. The test stages and
 * uploads a file, stores two annotations, then creates new draft objects for the same account,
 * which read what the first ones stored.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { AttachmentDrafts } from '../attachments/attachment-drafts';
import type { BrowserAnnotationPill } from '../conversation/pills/context-pill';
import { cloudApi } from '../services/cloud/cloud-api';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { ContextPillDrafts } from './context-pill-drafts';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

/**
 * The cast allows fields that this test doesn't need, such as `page`, to be left out.
 */
const annotate = (annotationId: string, attachmentLocalId: string) =>
  ({
    kind: 'browser_annotation',
    id: `pill-${annotationId}`,
    annotationId,
    attachmentLocalId,
    target: { kind: 'region', id: annotationId },
    comment: 'Too small',
  }) as BrowserAnnotationPill;

it('after a restart, an annotation of an unsent prompt still has its screenshot', async () => {
  const picture = { filename: 'mark.jpg', size: 1, mime_type: 'image/jpeg' };
  const attachment = { ...picture, attachment_id: 'att_1', status: 'ready' } as const;
  vi.spyOn(cloudApi, 'uploadAttachment').mockResolvedValue(attachment);
  const remove = vi.spyOn(cloudApi, 'deleteAttachment').mockResolvedValue();
  const files = new AttachmentDrafts('ada');
  const localId = files.stage('c1', new File(['x'], 'mark.jpg'), false);
  files.startUpload('c1', localId);
  // `gone` matches no staged file, so the second annotation stands for one whose screenshot was
  // lost.
  new ContextPillDrafts('ada').set('c1', [annotate('kept', localId), annotate('lost', 'gone')]);
  // The upload ends asynchronously. Its server id must be in storage before the restart is
  // simulated.
  await vi.waitFor(() => expect(getUnsentTexts('ada').read('files', 'c1')).toContain('att_1'));
  window.dispatchEvent(new PageTransitionEvent('pagehide'));

  const restoredFiles = new AttachmentDrafts('ada');
  expect(restoredFiles.list('c1')).toMatchObject([{ _localId: localId, attachment_id: 'att_1' }]);
  // Restoring the files must not delete the upload from the server.
  expect(remove).not.toHaveBeenCalled();
  const [kept, lost] = new ContextPillDrafts('ada').at('c1').pills;
  expect(kept).toEqual(annotate('kept', localId));
  expect(lost).toMatchObject({ comment: 'Too small', warning: 'upload_failed' });
  expect(lost).not.toHaveProperty('attachmentLocalId');

  // The restored draft still knows the server id, so removing the file deletes the right upload.
  restoredFiles.remove(localId);
  expect(remove).toHaveBeenCalledWith('c1', 'att_1');
});
