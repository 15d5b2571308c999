import { ATTACHMENT_TOO_LARGE, MAX_ATTACHMENT_BYTES } from '../../../base/common/attachment-limit';
import { succeeds } from '../../../base/common/succeeds';
import type { PromptAttachment } from '../conversation/sending/submission-inputs';
import { runWhenIdle } from '../kit/run-when-idle';
import type { PromptDrafts } from '../services/cloud/account-query-client';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../services/snapshot-store';
import { ChosenFileContents } from './chosen-file-contents';
import { type ChosenFile, ChosenFiles, getReusableUpload, type UploadedFile } from './chosen-files';
import type { ComposerAttachment } from './composer-attachment';
import { type UnsentUpload, UnsentUploads } from './unsent-uploads';
import { normalizeUploadStatus } from './upload-status';

interface ComposerFile {
  item: ComposerAttachment;
  /** The key of the chat to whose composer the file belongs. */
  place: string;
  /** The number of the current upload. Results of earlier uploads are ignored. */
  attempt: number;
  /** The conversation to which the file has been or is being uploaded. */
  conversationId: string | null;
  upload: Promise<void> | null;
  /** Whether the prompt with the file is being sent. The composer hides the file during that time. */
  isSubmitted: boolean;
  /** Whether a prompt that was already sent may refer to the uploaded file. If so, the file must not be deleted. */
  isNamed: boolean;
}

export interface RestoredAttachment {
  attachment: AttachmentRecord;
  /** The ID that the file had in the composer before a restart. */
  localId?: string;
  file?: File;
}

const OTHER_CONVERSATION =
  'This attachment belongs to another conversation. Remove it and attach the file again.';
const UNREADABLE = "Folders and unreadable files can't be attached.";

const isReadable = (file: File) => succeeds(file.slice(0, 1).arrayBuffer());

/** The files that are attached to the unsent prompts of an account, in all its chats. */
export class AttachmentDrafts implements PromptDrafts {
  private readonly held = createSnapshotStore<readonly ComposerFile[]>([]);
  private isRetired = false;
  private stagedFiles = 0;
  private readonly unsent: UnsentUploads;
  private readonly chosen: ChosenFiles;
  private readonly bytes: ChosenFileContents;
  private readonly stopFollowing: () => void;

  constructor(accountId: string | null) {
    this.unsent = new UnsentUploads(accountId);
    this.chosen = new ChosenFiles(accountId);
    window.addEventListener('pagehide', this.handlePageHide);
    this.bytes = new ChosenFileContents(accountId ?? '');
    for (const [place, files] of this.chosen.list()) {
      for (const file of files) {
        const { filename, pastedText, stored } = file;
        if (stored) this.restoreUploadedFile(place, file, stored);
        else if (pastedText === undefined) this.restoreChosenFile(place, file);
        else this.stage(place, new File([pastedText], filename), true, 'pasted-text');
      }
    }
    this.held.subscribe(() => this.storeFileList());
    this.stopFollowing = this.chosen.onChatForgotten(this.forgetChat);
    runWhenIdle(this.removeUnusedContents);
  }

  subscribe = this.held.subscribe;
  getSnapshot = this.held.getSnapshot;

  list = (place: string): ComposerAttachment[] =>
    this.held
      .getSnapshot()
      .filter((file) => file.place === place && !file.isSubmitted)
      .map(({ item }) => item);

  /** Returns whether this file is still being uploaded for a prompt that the user has already sent. */
  isLeaving = (filename: string): boolean =>
    this.held
      .getSnapshot()
      .some(
        ({ item, isSubmitted }) => isSubmitted && !item.attachment_id && item.filename === filename,
      );

  /** Adds a file to a chat's composer. With `isReady`, the file is shown as ready before it is uploaded. */
  stage(
    place: string,
    file: File,
    isReady: boolean,
    source?: ComposerAttachment['_source'],
  ): string {
    const isTooLarge = file.size > MAX_ATTACHMENT_BYTES;
    const item: ComposerAttachment = {
      ...this.createItem(),
      filename: file.name,
      size: file.size,
      mime_type: file.type || 'application/octet-stream',
      status: isReady ? 'ready' : 'uploading',
      ...(source && { _source: source }),
      ...(isTooLarge ? { status: 'error', error: ATTACHMENT_TOO_LARGE } : { _file: file }),
    };
    this.clear(this.list(place).filter((held) => held.isLost && held.filename === file.name));
    this.add(place, [item], { conversationId: null, isNamed: false });
    if (item._file && !source) void this.storeContent(item._localId, file);
    return item._localId;
  }

  private async storeContent(localId: string, file: File): Promise<void> {
    if (await isReadable(file)) await this.bytes.keep(localId, file);
    else this.updateItem(localId, { status: 'error', error: UNREADABLE, _file: undefined });
  }

  private async readOriginalFile(localId: string, file: File): Promise<File> {
    // Browsers can't read a chosen file anymore after it has changed on disk.
    if (await isReadable(file)) return file;
    const bytes = await this.bytes.read(localId, file.size);
    if (!bytes) throw new Error(UNREADABLE);
    return new File([bytes], file.name, { type: file.type });
  }

  /** Reads the copy of a file that was in the composer when the window was closed, or returns null if there is none. */
  private async readCopy(
    localId: string,
    { filename, size = 0, mimeType = '' }: ChosenFile,
  ): Promise<File | null> {
    const bytes = await this.bytes.read(localId, size);
    return bytes && new File([bytes], filename, { type: mimeType });
  }

  /** Adds a file that was in the composer, and already uploaded, when the window was closed. */
  private restoreUploadedFile(place: string, file: ChosenFile, upload: UploadedFile): void {
    const restored = { attachment: upload.attachment, localId: file.localId };
    const [item] = this.restore(place, [restored], { isNamed: true, ...upload });
    if (!item) return;
    // The copy is only needed to show a preview.
    void this.readCopy(item._localId, file).then((copy) => {
      if (copy) this.updateItem(item._localId, { _file: copy });
    });
  }

  /**
   * Adds a file that was in the composer when the window was closed. The prompt can't be sent until the file's content
   * has been read in the background.
   */
  private restoreChosenFile(place: string, file: ChosenFile): void {
    const fresh = this.createItem();
    const { filename, size = 0, mimeType, localId = fresh._localId } = file;
    const item: ComposerAttachment = {
      ...fresh,
      _localId: localId,
      filename,
      size,
      status: 'ready',
      mime_type: mimeType || 'application/octet-stream',
    };
    this.add(place, [item], { conversationId: null, isNamed: false });
    const read = async () => {
      const copy = await this.readCopy(localId, file);
      this.updateFile(localId, { upload: null });
      this.updateItem(
        localId,
        copy
          ? { _file: copy }
          : {
              status: 'error',
              error: `${filename} is no longer available. Attach it again.`,
              isLost: true,
            },
      );
    };
    this.updateFile(localId, { upload: read() });
  }

  private forgetChat = (conversationId: string) =>
    this.clear(
      this.held
        .getSnapshot()
        .flatMap(({ place, item }) => (place.endsWith(conversationId) ? [item] : [])),
    );

  private removeUnusedContents = () =>
    void this.bytes.removeUnless((localId) => this.isRetired || this.find(localId) !== undefined);

  /**
   * Stores the list of files, so that they can be restored after a restart. Leaves out uploaded files of prompts that
   * are being sent, because they are restored with their prompt.
   */
  private storeFileList(): void {
    if (this.isRetired) return;
    const places = new Map(this.chosen.list().map(([place]) => [place, [] as ComposerFile[]]));
    for (const file of this.held.getSnapshot()) {
      const { place, item, isSubmitted } = file;
      if (isSubmitted && item.attachment_id) continue;
      if (item.status === 'error' && !item._file && !item.isLost) continue;
      places.set(place, [...(places.get(place) ?? []), file]);
    }
    void this.chosen.keep(places);
  }

  /**
   * Adds the files of a queued message that was moved back to the composer. If the user removes one, it must stay in
   * the cloud, because the queued message may still refer to it.
   */
  restoreQueued(
    place: string,
    conversationId: string,
    files: readonly RestoredAttachment[],
  ): ComposerAttachment[] {
    return this.restore(place, files, { conversationId, isNamed: true });
  }

  private restore(
    place: string,
    files: readonly RestoredAttachment[],
    { conversationId, isNamed }: Pick<ComposerFile, 'conversationId' | 'isNamed'>,
  ): ComposerAttachment[] {
    const items = files.map(
      ({ attachment, localId, file }): ComposerAttachment => ({
        ...this.createItem(),
        ...(localId && { _localId: localId }),
        ...withoutMissingTime(attachment),
        status: 'ready',
        processingStatus: attachment.status,
        ...(file && { _file: file }),
      }),
    );
    this.add(place, items, { conversationId, isNamed });
    return items;
  }

  startUpload(conversationId: string, localId: string, keepsStatus = false): void {
    const file = this.findUploadableFile(conversationId, localId);
    if (!file) return;
    if (!keepsStatus) this.updateItem(localId, { status: 'uploading' });
    void this.upload(conversationId, localId);
  }

  failStagedUpload(localId: string, error: string): void {
    const file = this.find(localId);
    if (!file || file.upload || file.isSubmitted) return;
    this.updateItem(localId, { status: 'error', error });
  }

  retry(conversationId: string, localId: string): void {
    const file = this.findUploadableFile(conversationId, localId);
    if (!file) return;
    this.updateFile(localId, { attempt: file.attempt + 1 });
    this.updateItem(localId, { status: 'uploading', error: null, warning: null });
    void this.upload(conversationId, localId);
  }

  /**
   * Removes a file from the composer, and deletes its upload. If the upload is still running, deletes it once it has
   * ended.
   */
  remove(localId: string): void {
    const file = this.find(localId);
    if (!file || file.isSubmitted) return;
    this.clear([file.item]);
    this.deleteUpload(file, 'attachment');
  }

  /** Uploads files that aren't in the conversation yet. */
  prepare(conversationId: string, items: PromptAttachment[]): Promise<PromptAttachment[]> {
    return Promise.all(items.map((item) => this.prepareOne(conversationId, item)));
  }

  markSubmitted(items: readonly PromptAttachment[]): void {
    for (const { _localId } of items) this.updateFile(_localId, { isSubmitted: true });
  }

  /** After a prompt could not be sent, puts its files back into the chat's composer. */
  rollBack(place: string, items: readonly PromptAttachment[]): void {
    for (const { _localId } of items) this.updateFile(_localId, { place, isSubmitted: false });
  }

  /** Removes files from the composer, but keeps their uploads. */
  clear(items: readonly PromptAttachment[]): void {
    const removedIds = new Set(items.map(({ _localId }) => _localId));
    this.held.publish((current) => current.filter(({ item }) => !removedIds.has(item._localId)));
    if (removedIds.size > 0) this.removeUnusedContents();
  }

  move = (from: string, to: string): void =>
    this.held.publish((held) =>
      held.some(({ place }) => place === from)
        ? held.map((file) => (file.place === from ? { ...file, place: to } : file))
        : held,
    );

  retire(): void {
    this.stopFollowing();
    window.removeEventListener('pagehide', this.handlePageHide);
    this.storeUnsentUploads();
    this.isRetired = true;
    this.held.publish([]);
  }

  /**
   * Called when the page is hidden or closed. If `persisted` is true, the browser may show the page again, so its files
   * are kept.
   */
  private handlePageHide = ({ persisted }: PageTransitionEvent): void => {
    if (!persisted) this.storeUnsentUploads();
  };

  private storeUnsentUploads(): void {
    const waiting = this.held
      .getSnapshot()
      .filter((file) => !file.isSubmitted && !getReusableUpload(file));
    this.unsent.keep(waiting.flatMap((file) => unsentUploadOf(file) ?? []));
  }

  private deleteUpload(file: ComposerFile, what: string): void {
    const upload = unsentUploadOf(file);
    if (upload) this.unsent.discard(upload, what);
  }

  private find = (localId: string): ComposerFile | undefined =>
    this.held.getSnapshot().find(({ item }) => item._localId === localId);

  private createItem() {
    const now = new Date();
    return {
      _localId: `composer-attachment-${now.getTime()}-${++this.stagedFiles}`,
      uploaded_at: now.toISOString(),
    };
  }

  private add(
    place: string,
    items: readonly ComposerAttachment[],
    facts: Pick<ComposerFile, 'conversationId' | 'isNamed'>,
  ): void {
    if (this.isRetired) return;
    const added = items.map((item) => ({
      item,
      place,
      attempt: 1,
      upload: null,
      isSubmitted: false,
      ...facts,
    }));
    this.held.publish((current) => [...current, ...added]);
  }

  private updateFile(localId: string, changes: Partial<ComposerFile>): void {
    this.held.publish((held) =>
      held.map((file) => (file.item._localId === localId ? { ...file, ...changes } : file)),
    );
  }

  private updateItem(localId: string, changes: Partial<ComposerAttachment>): void {
    const file = this.find(localId);
    if (file) this.updateFile(localId, { item: { ...file.item, ...changes } });
  }

  private findUploadableFile(conversationId: string, localId: string): ComposerFile | null {
    const file = this.find(localId);
    if (!file?.item._file || file.upload || file.isSubmitted) return null;
    return file.conversationId && file.conversationId !== conversationId ? null : file;
  }

  private assertNotRetired(): void {
    if (this.isRetired) throw new Error('Attachment draft is no longer active');
  }

  private async prepareOne(
    conversationId: string,
    given: PromptAttachment,
  ): Promise<PromptAttachment> {
    const { _localId } = given;
    this.assertNotRetired();
    await this.find(_localId)?.upload;
    this.assertNotRetired();
    const file = this.find(_localId);
    if (!file) return given;
    if (file.conversationId && file.conversationId !== conversationId) {
      if (!file.item._file) throw new Error(OTHER_CONVERSATION);
      this.deleteUpload(file, 'restaged attachment');
      this.updateFile(_localId, { attempt: file.attempt + 1, isNamed: false });
      this.updateItem(_localId, { attachment_id: undefined });
    }
    const item = this.find(_localId)?.item ?? given;
    if (!item._file || item.attachment_id) return item;
    await this.upload(conversationId, _localId);
    this.assertNotRetired();
    const uploadedItem = this.find(_localId)?.item;
    if (uploadedItem?.status !== 'ready') throw new Error(uploadedItem?.error || 'Upload failed');
    return uploadedItem;
  }

  private upload(conversationId: string, localId: string): Promise<void> {
    const upload = this.runUpload(conversationId, localId);
    this.updateFile(localId, { conversationId, upload });
    return upload;
  }

  /** Uploads a file. Never rejects: errors are stored in the file's entry. */
  private async runUpload(conversationId: string, localId: string): Promise<void> {
    const startedFile = this.find(localId);
    if (!startedFile?.item._file) return;
    const { attempt } = startedFile;
    const current = () => {
      const file = this.find(localId);
      return file?.attempt === attempt ? file : null;
    };
    try {
      const chosen = await this.readOriginalFile(localId, startedFile.item._file);
      const record = await cloudApi.uploadAttachment(conversationId, chosen);
      const upload = { conversationId, attachmentId: record.attachment_id };
      if (this.isRetired) {
        this.unsent.keep([upload]);
        return;
      }
      const file = current();
      if (!file) {
        this.unsent.discard(upload, 'stale upload');
        return;
      }
      const item: ComposerAttachment = {
        ...file.item,
        ...withoutMissingTime(record),
        ...normalizeUploadStatus(record),
        processingStatus: record.status,
      };
      this.updateFile(localId, { item, upload: null, isNamed: false });
      if (file.item.attachment_id !== record.attachment_id)
        this.deleteUpload(file, 'replaced upload');
    } catch (error) {
      if (!current()) return;
      this.updateFile(localId, { upload: null });
      this.updateItem(localId, {
        status: 'error',
        error: getFailureMessage(error, 'Upload failed'),
      });
    }
  }
}

const withoutMissingTime = ({ uploaded_at, ...record }: AttachmentRecord) => ({
  ...record,
  ...(uploaded_at && { uploaded_at }),
});

/**
 * Returns the upload of a file if it can be deleted. Returns null if the file wasn't uploaded, or if a message might
 * refer to it.
 */
function unsentUploadOf({ conversationId, item, isNamed }: ComposerFile): UnsentUpload | null {
  const { attachment_id: attachmentId } = item;
  return conversationId && attachmentId && !isNamed ? { conversationId, attachmentId } : null;
}
