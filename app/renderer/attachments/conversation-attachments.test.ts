/*
 * Runs the conversation's file list, reference lookup, content cache and queue restoring against a
 * stubbed cloud service in fake time. Requests for content get the same three bytes, while other
 * requests get whatever `listed` returns at that moment, so a test can change the answer midway.
 * `service` records the requests, which lets tests count downloads and reads of the list.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { createServiceResponse, stubCloudService } from '../services/cloud/service-fixture';
import type { ComposerAttachment } from './composer-attachment';
import { ConversationAttachments } from './conversation-attachments';
import { loadQueuedAttachments } from './load-queued-attachments';
import { resolveAttachment } from './resolve-attachment';

/**
 * The size of 3 matches the stubbed content, so downloads pass the integrity check unless a test
 * overrides it.
 */
const record = (id: string, facts: Partial<AttachmentRecord> = {}): AttachmentRecord => ({
  attachment_id: `att_${id}`,
  filename: `${id}.txt`,
  size: 3,
  mime_type: 'text/plain',
  status: 'ready',
  ...facts,
});
/**
 * The two statuses differ on purpose: the record that `remember` builds must take
 * `processingStatus`, and the warning becomes its `error`.
 */
const sent: ComposerAttachment = {
  ...record('new'),
  _localId: '1',
  status: 'ready',
  processingStatus: 'partial',
  warning: 'Page 3 is missing',
  uploaded_at: '2026-01-01T00:00:00Z',
};

let listed: () => unknown;
let service: ReturnType<typeof stubCloudService>;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  listed = () => [];
  service = stubCloudService(({ path }) =>
    path.endsWith('/content') ? createServiceResponse(new Uint8Array([1, 2, 3])) : listed(),
  );
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});
/**
 * Counts only requests for the list, since content requests end in `/content`.
 */
const readsOfList = () => service.lines().filter((line) => line.endsWith('/attachments')).length;
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

describe('the files of a conversation', () => {
  it("include a new upload even if the cloud service doesn't list the upload yet", async () => {
    const files = new ConversationAttachments('c');
    // The first request is sent before the upload is remembered, so its response doesn't count as
    // a miss.
    const stop = files.read();
    files.remember([sent]);
    await pass(0);
    const find = () => resolveAttachment(files.getSnapshot(), 'att_new');
    expect(find()).toMatchObject({
      attachment: { status: 'partial', error: 'Page 3 is missing' },
    });
    // The second response is the first miss, which the upload survives. The third, after another
    // 250 ms, is the second miss and drops it.
    await pass(250);
    expect(find().status).toBe('resolved');
    await pass(250);
    expect(find()).toMatchObject({ status: 'unavailable', reason: 'missing' });
    // With no unconfirmed upload left, no further request is scheduled, so the count stays at
    // three.
    await pass(60_000);
    expect(readsOfList()).toBe(3);
    stop();
  });

  it('are requested again at increasing intervals until the cloud service answers', async () => {
    listed = () => createServiceResponse({}, 500);
    const files = new ConversationAttachments('c');
    const stop = files.read();
    // The wait doubles from one second; the sixth would be 32 seconds but is capped at 30.
    const waits = [1, 2, 4, 8, 16, 30, 30];
    await pass(0);
    for (const [index, seconds] of waits.entries()) {
      // Stops one millisecond early to prove that the next request isn't sent too soon. At index
      // 2, for example, three requests have been sent and the fourth is due after 4000 ms.
      await pass(seconds * 1000 - 1);
      expect(readsOfList()).toBe(index + 1);
      await pass(1);
    }
    expect(files.getSnapshot().state).toBe('error');
    listed = () => [record('a')];
    // The eighth request has failed too, so the one that succeeds comes another 30 seconds later.
    await pass(30_000);
    expect(files.getSnapshot()).toEqual({ state: 'ready', records: [record('a')] });
    stop();
  });
});

describe('a reference to a file', () => {
  // The first two files share the name `a.txt`: the ID `att_b` still finds one file, but the name
  // alone is ambiguous.
  const records = [record('a'), record('b', { filename: 'a.txt' }), record('c')];
  it.each([
    ['ready', 'att_b', { status: 'resolved', displayName: 'a.txt' }],
    ['ready', 'c.txt', { status: 'resolved', displayName: 'c.txt' }],
    ['ready', 'a.txt', { status: 'unavailable', reason: 'ambiguous', displayName: 'a.txt' }],
    ['loading', 'att_gone', { status: 'loading', displayName: 'Attachment' }],
    ['loading', 'gone.txt', { status: 'loading', displayName: 'gone.txt' }],
    ['ready', 'att_gone', { reason: 'missing', displayName: 'Attachment unavailable' }],
    ['error', 'gone.txt', { reason: 'metadata_error', displayName: 'gone.txt' }],
  ] as const)(
    "is looked up by ID or name in the conversation's list of files (state of the list: %s, reference: %s)",
    (state, reference, expected) => {
      expect(resolveAttachment({ state, records }, reference)).toMatchObject(expected);
    },
  );
});

describe('the content of a file', () => {
  it('is downloaded only once, as long as the file is among the eight that were used last', async () => {
    const files = new ConversationAttachments('c');
    const load = (id: number) => files.load(record(String(id)));
    // The second call starts before the first has finished and must share its download.
    await Promise.all([load(0), load(0)]);
    for (let id = 1; id <= 7; id++) await load(id);
    // Served from the cache, which also makes file 0 the most recently used, leaving file 1 as the
    // oldest.
    await load(0);
    expect(service.sent).toHaveLength(8);
    // The ninth file pushes out file 1, not file 0. Loading 0 therefore sends nothing, while
    // loading 1 is the tenth request.
    await load(8);
    await load(0);
    expect(service.sent).toHaveLength(9);
    await load(1);
    expect(service.sent).toHaveLength(10);
  });

  it('is rejected and not cached if it differs from the upload', async () => {
    const files = new ConversationAttachments('c');
    // The service returns three bytes, so a recorded size of 4 can't match.
    const other = record('a', { size: 4 });
    await expect(files.load(other)).rejects.toThrow('do not match');
    // The rejected download has left the cache, so this attempt sends a second request.
    await expect(files.load(other)).rejects.toThrow('do not match');
    expect(service.sent).toHaveLength(2);
  });
});

it('loads either all files of a queued message or none of them', async () => {
  const photo = record('photo', { filename: 'photo.PNG', mime_type: 'image/png' });
  listed = () => [record('a'), photo];
  // The last two references mean the same photo, which must be restored only once. Only the photo
  // comes with a `File`.
  const restored = await loadQueuedAttachments('c', ['att_a', 'photo.PNG', 'att_photo']);
  expect(restored).toEqual([
    { attachment: record('a') },
    { attachment: photo, file: expect.any(File) },
  ]);
  await expect(loadQueuedAttachments('c', ['att_a', 'att_gone'])).rejects.toThrow(
    'Could not restore the queued attachment. The message remains queued.',
  );
});
