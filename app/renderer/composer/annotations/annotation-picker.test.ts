/*
 * Runs the picker against a fake browser and a composer that consists of plain variables. `start`
 * opens the first pick, and `answer` resolves the newest pick and waits until the picker has
 * reacted. Tests then replace `pills`, `reserved` or `files` by hand and call `follow`, because
 * the picker compares screenshots with annotations only at that point. The callbacks read the
 * variables on each call, so a test can reassign them at any time.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type {
  BrowserAnnotationPickRequest,
  BrowserAnnotationResult,
} from '../../../features/browser-workspace/contract/annotations';
import type { ComposerAttachment } from '../../attachments/composer-attachment';
import type { BrowserAnnotationPill, ContextPill } from '../../conversation/pills/context-pill';
import { AnnotationPicker } from './annotation-picker';

const picture = `data:image/jpeg;base64,${btoa('bytes')}`;
const mark = (id: string, changes: Partial<BrowserAnnotationResult> = {}) =>
  ({
    action: 'create',
    source: { documentId: 'd' },
    page: {},
    target: { kind: 'region', id },
    comment: '',
    ...changes,
  }) as BrowserAnnotationResult;

let pills: ContextPill[];
let reserved: ContextPill[];
let files: ComposerAttachment[];
/**
 * Is assigned when the picker subscribes, so a test can call it only after `start`.
 */
let tellSubmitted: (event: { modeId: string; isSubmitted: boolean }) => void;
let answers: ((result: BrowserAnnotationResult | null) => void)[];
const requests: BrowserAnnotationPickRequest[] = [];
const browser = {
  pick: (request: BrowserAnnotationPickRequest) => {
    // Each pick stays pending until a test answers it. The picker asks for the next one after an
    // answer, so the last entry of `answers` is the open pick.
    requests.push(request);
    return new Promise<BrowserAnnotationResult | null>((resolve) => answers.push(resolve));
  },
  sync: vi.fn(async () => ({ success: true })),
  cancel: vi.fn(async () => ({ success: true })),
  onDraft: () => () => {},
  onSubmitted: (listener: typeof tellSubmitted) => {
    tellSubmitted = listener;
    return () => {};
  },
};
const removeAttachment = vi.fn();
const onError = vi.fn();
const resumeUpload = vi.fn(async () => {});
/**
 * The file name serves as the local ID, so a JPEG for the mark `a` is tracked as `browser-a.jpg`.
 */
const upload = vi.fn((_conversationId: string, file: File) => file.name);

const start = () => {
  const picker = new AnnotationPicker(browser, {
    pills: () => pills,
    reserved: () => reserved,
    attachments: () => files,
    add: (pill) => pills.push(pill) > 0,
    keepUnfinished: () => {},
    updateComment: () => {},
    remove: (id) => {
      pills = pills.filter((pill) => pill.id !== id);
    },
    patch: (id, changes) => {
      pills = pills.map((pill) =>
        pill.id === id ? ({ ...pill, ...changes } as ContextPill) : pill,
      );
      return true;
    },
    upload,
    resumeUpload,
    removeAttachment,
    ensureConversation: async () => 'c',
    onError,
  });
  // Isn't awaited, because the promise settles only when the session ends. The first request is
  // already recorded when `toggle` returns.
  void picker.toggle('w', 't');
  return picker;
};
const answer = async (result: BrowserAnnotationResult | null) => {
  answers.at(-1)?.(result);
  // A timer fires after all pending microtasks, so the picker has added the annotation, started
  // the upload and opened the next pick by then.
  await new Promise((resolve) => setTimeout(resolve));
};
const only = () => pills[0] as BrowserAnnotationPill;

beforeEach(() => {
  vi.clearAllMocks();
  [pills, reserved, files, answers] = [[], [], [], []];
  requests.length = 0;
});

it('adds each annotation with its screenshot, and deletes the screenshot once the annotation is gone', async () => {
  const picker = start();
  await answer(mark('a', { screenshot: picture, comment: ' Too small ' }));
  // The revision starts at -1 and is incremented for each request, which gives 0 and then 1. The
  // first request can't name a document, since the picker learns `d` from the first result.
  expect(
    requests.map(({ revision, expectedDocumentId }) => [revision, expectedDocumentId]),
  ).toEqual([
    [0, undefined],
    [1, 'd'],
  ]);
  expect(only()).toMatchObject({ comment: 'Too small', attachmentLocalId: 'browser-a.jpg' });

  // The picker accepts only `att_` followed by 32 hexadecimal digits. It would treat any other ID
  // as a failed upload.
  const id = `att_${'0'.repeat(32)}`;
  files = [{ _localId: 'browser-a.jpg', status: 'ready', attachment_id: id } as ComposerAttachment];
  picker.follow();
  expect(only().screenshotAttachmentId).toBe(id);

  // Moves the annotation from the composer to the reserved items, as happens while a prompt is
  // being sent. The right side is evaluated first, so `reserved` receives the old pills.
  [pills, reserved] = [[], pills];
  picker.follow();
  await Promise.resolve();
  expect(removeAttachment).not.toHaveBeenCalled();
  reserved = [];
  picker.follow();
  // `follow` queues the removal as a microtask, which runs before this `await` continues.
  await Promise.resolve();
  expect(removeAttachment).toHaveBeenCalledWith('browser-a.jpg');
});

it('counts as preparing from the moment when the user submits an annotation until it is in the prompt', async () => {
  const { phase } = start();
  // The picker ignores submissions with another mode ID, so the test takes the random ID from the
  // recorded request.
  const modeId = requests[0]?.modeId ?? '';
  tellSubmitted({ modeId, isSubmitted: true });
  expect(phase.getSnapshot()).toBe('preparing');
  tellSubmitted({ modeId, isSubmitted: false });
  expect(phase.getSnapshot()).toBe('picking');
  tellSubmitted({ modeId, isSubmitted: true });
  await answer(mark('a', { comment: 'Too small' }));
  expect(pills).toHaveLength(1);
  expect(phase.getSnapshot()).toBe('picking');
});

it('removes the screenshot of a restored annotation when the annotation is removed', async () => {
  const id = `att_${'0'.repeat(32)}`;
  const back = {
    kind: 'browser_annotation',
    id: 'p',
    annotationId: 'a',
    screenshotAttachmentId: id,
  };
  pills = [back as BrowserAnnotationPill];
  // The restored pill has no local ID. The picker finds its file by the shared attachment ID and
  // then stores `restored` in the pill.
  files = [{ _localId: 'restored', status: 'ready', attachment_id: id } as ComposerAttachment];
  const picker = start();
  picker.follow();
  expect(only().attachmentLocalId).toBe('restored');
  pills = [];
  picker.follow();
  await Promise.resolve();
  expect(removeAttachment).toHaveBeenCalledWith('restored');
});

it('uploads the screenshot of a restored annotation if the application was closed during the upload', () => {
  pills = [
    { kind: 'browser_annotation', id: 'p', annotationId: 'a', attachmentLocalId: 'restored' },
  ] as ContextPill[];
  // A file that is ready but has no attachment ID counts as not uploaded yet.
  files = [{ _localId: 'restored', status: 'ready' } as ComposerAttachment];
  start().follow();
  expect(resumeUpload).toHaveBeenCalledWith('restored');
  expect(only()).toMatchObject({ attachmentLocalId: 'restored' });
  expect(only().warning).toBeUndefined();
});

it('keeps the screenshot of a restored annotation if its upload fails, so that the user can retry the upload', () => {
  pills = [
    { kind: 'browser_annotation', id: 'p', annotationId: 'a', attachmentLocalId: 'restored' },
  ] as ContextPill[];
  // The picker keeps a failed restored screenshot only if `_file` is present, because a retry
  // needs the contents.
  const file = { _localId: 'restored', _file: new File(['bytes'], 'browser-a.jpg') };
  files = [{ ...file, status: 'error' } as ComposerAttachment];
  const picker = start();
  picker.follow();
  expect(removeAttachment).not.toHaveBeenCalled();
  const id = `att_${'0'.repeat(32)}`;
  files = [{ ...file, status: 'ready', attachment_id: id } as ComposerAttachment];
  picker.follow();
  expect(only()).toMatchObject({ attachmentLocalId: 'restored', screenshotAttachmentId: id });
});

it('keeps an annotation with a warning if its screenshot is invalid or fails to upload', async () => {
  const picker = start();
  await answer(mark('a', { screenshot: 'data:text/html,<b>' }));
  expect(only().warning).toBe('upload_failed');
  expect(onError).toHaveBeenCalledWith('The screenshot is not a PNG or JPEG image.');

  pills = [];
  await answer(mark('b', { screenshot: picture }));
  // This screenshot was taken in the current session, not restored, so a failed upload discards it
  // and leaves only the warning.
  files = [{ _localId: 'browser-b.jpg', status: 'error' } as ComposerAttachment];
  picker.follow();
  expect(only()).toMatchObject({ warning: 'upload_failed', attachmentLocalId: undefined });
});

it('adds the annotation that the user was still writing when they stopped annotating', async () => {
  const picker = start();
  void picker.toggle('w', 't');
  // The second `toggle` has ended the session, but the first pick is still open. A result with a
  // comment and no screenshot counts as unfinished, so it is added anyway.
  await answer(mark('a', { comment: 'Green', warning: 'capture_failed' }));
  expect(only()).toMatchObject({ comment: 'Green', warning: 'capture_failed' });
  expect(picker.phase.getSnapshot()).toBe('idle');
});

it('allows no further annotations if the prompt is full, and ignores one that arrives after the user has canceled', async () => {
  const annotation = { kind: 'browser_annotation' } as ContextPill;
  // Four annotations in the composer and one reserved use up the limit together.
  pills = Array.from({ length: 4 }, () => annotation);
  reserved = [annotation];
  const picker = start();
  expect(requests[0]?.maxTargets).toBe(0);
  pills = [];
  void picker.toggle('w', 't');
  // The screenshot marks this result as finished, so it is dropped after the cancellation, unlike
  // an unfinished comment.
  await answer(mark('late', { screenshot: picture, comment: 'Late' }));
  expect(pills).toEqual([]);
  expect(picker.phase.getSnapshot()).toBe('idle');
  expect(browser.cancel).toHaveBeenCalledTimes(1);
});
