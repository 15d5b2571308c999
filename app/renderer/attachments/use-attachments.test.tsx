/*
 * Tests the hook that keeps the files of a chat's next prompt, with the cloud upload and delete
 * calls replaced by spies. Each test adds files through the hook, then sends, removes or uploads
 * them while the chat, account or page changes. The outcome is read from the names that the hook
 * still lists, the statuses of its files, or the IDs that reached the delete call.
 */
import { act, cleanup } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { MAX_ATTACHMENT_BYTES } from '../../../base/common/attachment-limit';
import { renderComposerHook } from '../composer/composer-chat-fixture';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import type { ComposerAttachment } from './composer-attachment';
import { useAttachments } from './use-attachments';

// The subscription returns an empty unsubscribe function, so callers can clean up as usual but no
// catalog event arrives during a test.
vi.mock('../services/realtime/catalog-channel', () => ({
  subscribeCatalogChannel: () => () => {},
}));
afterEach(async () => {
  cleanup();
  // Unmounting removes the account's drafts in a microtask, so wait for that.
  await Promise.resolve();
  vi.restoreAllMocks();
  // Storage is cleared after the wait, so that anything written while the drafts are being removed
  // doesn't reach the next test.
  localStorage.clear();
});

function openFiles() {
  const composer = renderComposerHook(useAttachments);
  const { held } = composer;
  return {
    ...composer,
    // Calls `held()` each time, because the list from an earlier render doesn't change.
    names: () => held().attachments.map(({ filename }) => filename),
    stage: (name: string) => act(() => held().stage(new File(['x'], name), true)),
  };
}

it('returns the files of a failed prompt to its chat, even if another chat is open', () => {
  const files = openFiles();
  files.stage('first.txt');
  const { submission } = files.held();
  const sent = submission.list();
  act(() => submission.markSubmitted(sent));
  files.stage('second.txt');
  // `submission` was taken before this point, so the rollback below only works if it looks up the
  // chat's current key at the time of the call.
  files.makeConversation();
  files.show('made');
  expect(files.names()).toEqual(['second.txt']);
  files.show('other');
  act(() => submission.rollBack(sent));
  expect(files.names()).toEqual([]);
  files.show('made');
  // Returned files go before files that were added after sending.
  expect(files.names()).toEqual(['first.txt', 'second.txt']);
});

it('does not show a file to the next account if its upload ends after the user has switched accounts', async () => {
  const files = openFiles();
  let finish = (_record: AttachmentRecord) => {};
  vi.spyOn(cloudApi, 'uploadAttachment').mockReturnValue(
    new Promise((resolve) => {
      // The promise runs this callback at once, so `finish` is already the real resolver when the
      // test calls it.
      finish = resolve;
    }),
  );
  act(() => void files.held().upload('c1', new File(['x'], 'secret.txt')));
  expect(files.names()).toEqual(['secret.txt']);
  await files.signIn('bob');
  await act(async () =>
    finish({
      attachment_id: 'att_1',
      filename: 'secret.txt',
      size: 1,
      mime_type: 'text/plain',
      status: 'ready',
    }),
  );
  expect(files.names()).toEqual([]);
});

it('accepts files up to 10 MB', async () => {
  // A promise that never settles keeps the accepted file in the state "uploading".
  const upload = vi.spyOn(cloudApi, 'uploadAttachment').mockReturnValue(new Promise(() => {}));
  const files = openFiles();
  // The limit is inclusive: the first size equals it and is uploaded, while one byte more fails
  // without a call to the cloud.
  for (const size of [MAX_ATTACHMENT_BYTES, MAX_ATTACHMENT_BYTES + 1]) {
    act(() => void files.held().upload('c1', new File([new Uint8Array(size)], String(size))));
  }
  await vi.waitFor(() => expect(upload).toHaveBeenCalledTimes(1));
  expect(files.held().attachments).toMatchObject([
    { status: 'uploading' },
    { status: 'error', error: 'File exceeds 10 MB limit' },
  ]);
});

/**
 * IDs count up in upload order, so the third uploaded file is `att_3`. `deleted` only receives IDs
 * from calls that succeed, because a rejection queued with `mockRejectedValueOnce` replaces this
 * implementation for one call.
 */
function playStore() {
  let uploads = 0;
  vi.spyOn(cloudApi, 'uploadAttachment').mockImplementation(async (_, { name, size, type }) => ({
    attachment_id: `att_${++uploads}`,
    filename: name,
    size,
    mime_type: type,
    status: 'ready',
  }));
  const deleted: string[] = [];
  const remove = vi.spyOn(cloudApi, 'deleteAttachment').mockImplementation(async (_, id) => {
    deleted.push(id);
  });
  return { deleted, remove };
}

const uploadTo = (
  files: ReturnType<typeof openFiles>,
  name: string,
  source?: ComposerAttachment['_source'],
) =>
  act(async () => {
    // Stages and starts the upload separately, because the hook's `upload` has no parameter for
    // the source.
    const localId = files.held().stage(new File(['x'], name), false, source);
    files.held().startUpload('c1', localId);
    return localId;
  });

it('after a restart, deletes pasted text that was uploaded but never sent, and keeps other uploaded files', async () => {
  const { deleted } = playStore();
  const files = openFiles();
  await uploadTo(files, 'waiting.txt');
  await uploadTo(files, 'Pasted text.txt', 'pasted-text');
  // `persisted: true` means that the browser may bring the page back, so its pasted text must
  // survive the next opening.
  window.dispatchEvent(new PageTransitionEvent('pagehide', { persisted: true }));
  openFiles();
  expect(deleted).toEqual([]);
  // Without `persisted` the page is really ending. The next opening then deletes `att_2`, the
  // pasted text, but not `att_1`.
  window.dispatchEvent(new PageTransitionEvent('pagehide'));
  openFiles();
  expect(deleted).toEqual(['att_2']);
});

it('deletes an uploaded file that the user has removed from a prompt, and retries at the next sign-in if that fails', async () => {
  const { deleted, remove } = playStore();
  const files = openFiles();
  const upload = (name: string) => uploadTo(files, name);
  await upload('sent.txt');
  const { submission } = files.held();
  act(() => submission.markSubmitted(submission.list()));
  await upload('waiting.txt');
  const removed = await upload('removed.txt');

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  remove.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await act(async () => files.held().remove(removed));
  // Another account's sign-in must not trigger the retry.
  await files.signIn('bob');
  expect(deleted).toEqual([]);
  await files.signIn('ada');
  await vi.waitFor(() => expect(deleted).toEqual(['att_3']));
  // A second round of sign-ins shows that a deletion which succeeded isn't repeated.
  await files.signIn('bob');
  await files.signIn('ada');
  expect(deleted).toHaveLength(1);
  expect(files.names()).toEqual(['waiting.txt']);
});
