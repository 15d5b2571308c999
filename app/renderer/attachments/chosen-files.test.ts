/*
 * Simulates a restart by creating a second AttachmentDrafts for the same account, whose
 * constructor rebuilds the list from the texts that the first one stored. Storing runs in the
 * background after a change, so the tests wait until the stored text contains an expected string
 * before they go on. Each test uses its own account name, which keeps their lists apart.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { cloudApi } from '../services/cloud/cloud-api';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import { AttachmentDrafts } from './attachment-drafts';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

it('after a restart, restores pasted texts, and asks the user to choose files again if their content was lost', async () => {
  // The spy works because getUnsentTexts gives the same object for the same account, so
  // ChosenFiles saves through this one.
  const save = vi.spyOn(getUnsentTexts('ada'), 'save');
  const before = new AttachmentDrafts('ada');
  before.stage('new', new File(['x'], 'notes.pdf'), true);
  before.stage('new', new File(['A long letter'], 'Pasted text.txt'), true, 'pasted-text');
  before.remove(before.stage('new', new File(['x'], 'gone.txt'), true));
  // Reading the pasted text is asynchronous, and a later keep call replaces an earlier one, so the
  // first list written already lacks gone.txt.
  await vi.waitFor(() => expect(getUnsentTexts('ada').read('files', 'new')).toContain('letter'));
  expect(save).toHaveBeenCalled();

  const after = new AttachmentDrafts('ada');
  const [notes, pasted, ...others] = after.list('new');
  expect(others).toEqual([]);
  expect(notes).toMatchObject({ filename: 'notes.pdf', status: 'ready' });
  await vi.waitFor(() =>
    expect(after.list('new')[0]).toMatchObject({
      status: 'error',
      error: 'notes.pdf is no longer available. Attach it again.',
    }),
  );
  expect(await pasted?._file?.text()).toBe('A long letter');
  // Staging the same filename clears the lost entry, so two files remain instead of three.
  after.stage('new', new File(['y'], 'notes.pdf'), true);
  expect(after.list('new').map(({ status }) => status)).toEqual(['ready', 'ready']);
});

it('after a restart, a queued message that the user has moved back into the message field still has its files', async () => {
  const attachment = {
    attachment_id: 'att-1',
    filename: 'plan.png',
    size: 9,
    mime_type: 'image/png',
    status: 'partial' as const,
  };
  const before = new AttachmentDrafts('eve');
  before.restoreQueued('c1', 'c1', [{ attachment, file: new File(['x'], 'plan.png') }]);
  await vi.waitFor(() => expect(getUnsentTexts('eve').read('files', 'c1')).toContain('att-1'));

  const after = new AttachmentDrafts('eve');
  const [plan, ...others] = after.list('c1');
  expect(others).toEqual([]);
  // The stored record keeps 'partial' as its status; restoring moves that to processingStatus and
  // sets the composer status to ready.
  expect(plan).toMatchObject({ ...attachment, status: 'ready', processingStatus: 'partial' });
  expect(await after.prepare('c1', plan ? [plan] : [])).toEqual([plan]);
});

it('restores uploaded files after a restart, and deletes them when the user removes them', async () => {
  const record = { attachment_id: 'att-1', filename: 'logo.png', size: 1, mime_type: 'image/png' };
  vi.spyOn(cloudApi, 'uploadAttachment').mockResolvedValue({ ...record, status: 'ready' });
  const remove = vi.spyOn(cloudApi, 'deleteAttachment').mockResolvedValue();
  const before = new AttachmentDrafts('kim');
  before.startUpload('c1', before.stage('c1', new File(['x'], 'logo.png'), false));
  await vi.waitFor(() => expect(getUnsentTexts('kim').read('files', 'c1')).toContain('att-1'));

  const after = new AttachmentDrafts('kim');
  const [logo, ...others] = after.list('c1');
  expect(others).toEqual([]);
  expect(logo).toMatchObject({ ...record, status: 'ready' });
  expect(remove).not.toHaveBeenCalled();
  after.remove(String(logo?._localId));
  // The finished upload was stored with isNamed false, which overrides the true that restoring
  // passes by default; otherwise the upload would stay in the cloud.
  expect(remove).toHaveBeenCalledWith('c1', 'att-1');
});

it('removes the files of a deleted chat permanently', async () => {
  const drafts = new AttachmentDrafts('bob');
  const choose = (place: string) => drafts.stage(place, new File(['x'], 'plan.txt'), true);
  choose('chat:c1');
  const isKept = (place: string) =>
    vi.waitFor(() => expect(getUnsentTexts('bob').read('files', place)).toContain('plan.txt'));
  await isKept('chat:c1');
  vi.useFakeTimers();
  getUnsentTexts('bob').deleteTextsOfChat('c1');
  vi.advanceTimersByTime(10_000);
  vi.useRealTimers();
  // Staging stores the held files again, so chat:c1 would reappear if the deletion had not also
  // dropped its file from the drafts.
  choose('chat:c2');
  await isKept('chat:c2');
  expect(
    getUnsentTexts('bob')
      .list('files')
      .map(([place]) => place),
  ).toEqual(['chat:c2']);
});
