import { ATTACHMENT_TOO_LARGE, MAX_ATTACHMENT_BYTES } from '../../../base/common/attachment-limit';
import { succeeds } from '../../../base/common/succeeds';
import type { PromptAttachment } from '../conversation/sending/submission-inputs';
import { whenIdle } from '../kit/idle-moments';
import type { AccountDraft } from '../services/cloud/account-query-client';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import { failureText } from '../services/cloud/errors/failure-text';
import { createSnapshotStore } from '../services/snapshot-store';
import { ChosenBytes } from './chosen-bytes';
import { type ChosenFile, ChosenFiles, storedFile } from './chosen-files';
import type { ComposerAttachment } from './composer-attachment';
import { type UnsentUpload, UnsentUploads } from './unsent-uploads';
import { normalizeUploadStatus } from './upload-status';

interface HeldFile {
  item: ComposerAttachment;
  /** The chat whose composer it goes with. */
  place: string;
  /** Answers to the uploads before this one are stale. */
  attempt: number;
  /** Where its bytes are, or are on their way to. */
  conversationId: string | null;
  upload: Promise<void> | null;
  /** It went with a prompt, and is out of sight until that is accepted or refused. */
  isSubmitted: boolean;
  /** A message may name its record, which is then not ours to delete. */
  isNamed: boolean;
}

export interface RestoredAttachment {
  attachment: AttachmentRecord;
  file?: File;
}

const OTHER_CONVERSATION =
  'This attachment belongs to another conversation. Remove it and attach the file again.';
const UNREADABLE = "It is a folder, or a file that can't be read.";

const isReadable = (file: File) => succeeds(file.slice(0, 1).arrayBuffer());

/** The files that an account's half-written prompts take along, chat by chat. */
export class AttachmentDrafts implements AccountDraft {
  private readonly held = createSnapshotStore<readonly HeldFile[]>([]);
  private isRetired = false;
  private stagedFiles = 0;
  private readonly unsent: UnsentUploads;
  private readonly chosen: ChosenFiles;
  private readonly bytes: ChosenBytes;
  private readonly stopFollowing: () => void;

  constructor(accountId: string | null) {
    this.unsent = new UnsentUploads(accountId);
    this.chosen = new ChosenFiles(accountId);
    window.addEventListener('pagehide', this.leave);
    this.bytes = new ChosenBytes(accountId ?? '');
    for (const [place, files] of this.chosen.list()) {
      for (const file of files) {
        const { filename, pastedText, stored } = file;
        if (stored) this.restore(place, [stored], { isNamed: true, ...stored });
        else if (pastedText === undefined) this.takeBack(place, file);
        else this.stage(place, new File([pastedText], filename), true, 'pasted-text');
      }
    }
    this.held.subscribe(() => this.keepChosen());
    this.stopFollowing = this.chosen.onChatForgotten(this.forgetChat);
    whenIdle(this.removeBytes);
  }

  subscribe = this.held.subscribe;
  getSnapshot = this.held.getSnapshot;

  list = (place: string): ComposerAttachment[] =>
    this.held
      .getSnapshot()
      .filter((file) => file.place === place && !file.isSubmitted)
      .map(({ item }) => item);

  /** It goes with a prompt that can't name its record yet. */
  isLeaving = (filename: string): boolean =>
    this.held
      .getSnapshot()
      .some(
        ({ item, isSubmitted }) => isSubmitted && !item.attachment_id && item.filename === filename,
      );

  /** One that is staged as ready is uploaded when it is sent, at the latest. */
  stage(
    place: string,
    file: File,
    isReady: boolean,
    source?: ComposerAttachment['_source'],
  ): string {
    const isTooLarge = file.size > MAX_ATTACHMENT_BYTES;
    const item: ComposerAttachment = {
      ...this.newItem(),
      filename: file.name,
      size: file.size,
      mime_type: file.type || 'application/octet-stream',
      status: isReady ? 'ready' : 'uploading',
      ...(source && { _source: source }),
      ...(isTooLarge ? { status: 'error', error: ATTACHMENT_TOO_LARGE } : { _file: file }),
    };
    this.clear(this.list(place).filter((held) => held.isLost && held.filename === file.name));
    this.add(place, [item], { conversationId: null, isNamed: false });
    if (item._file && !source) void this.keepBytes(item._localId, file);
    return item._localId;
  }

  private async keepBytes(localId: string, file: File): Promise<void> {
    if (await isReadable(file)) await this.bytes.keep(localId, file);
    else this.changeItem(localId, { status: 'error', error: UNREADABLE, _file: undefined });
  }

  /** The browser no longer reads a file that has changed on the disk since it was chosen. */
  private async asChosen(localId: string, file: File): Promise<File> {
    if (await isReadable(file)) return file;
    const bytes = await this.bytes.read(localId, file.size);
    if (!bytes) throw new Error(UNREADABLE);
    return new File([bytes], file.name, { type: file.type });
  }

  /** Whoever sends it at once waits for its bytes, as for an upload. */
  private takeBack(
    place: string,
    { filename, size = 0, mimeType = '', ...kept }: ChosenFile,
  ): void {
    const fresh = this.newItem();
    const { localId = fresh._localId } = kept;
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
      const bytes = await this.bytes.read(localId, size);
      this.change(localId, { upload: null });
      this.changeItem(
        localId,
        bytes
          ? { _file: new File([bytes], filename, { type: mimeType }) }
          : { status: 'error', error: `Choose ${filename} again.`, isLost: true },
      );
    };
    this.change(localId, { upload: read() });
  }

  private forgetChat = (conversationId: string) =>
    this.clear(
      this.held
        .getSnapshot()
        .flatMap(({ place, item }) => (place.endsWith(conversationId) ? [item] : [])),
    );

  private removeBytes = () =>
    void this.bytes.removeUnless((localId) => this.isRetired || this.find(localId) !== undefined);

  /** Once it is sent, the prompt itself tells which uploads go with it. */
  private keepChosen(): void {
    if (this.isRetired) return;
    const places = new Map(this.chosen.list().map(([place]) => [place, [] as HeldFile[]]));
    for (const file of this.held.getSnapshot()) {
      const { place, item, isSubmitted } = file;
      // The mark on a page comes back without its picture.
      if (item._source === 'page-mark' || (isSubmitted && item.attachment_id)) continue;
      // One that was refused would be refused again.
      if (item.status === 'error' && !item._file && !item.isLost) continue;
      places.set(place, [...(places.get(place) ?? []), file]);
    }
    void this.chosen.keep(places);
  }

  /** Files of a queued message that was taken back: it may still name them. */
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
    { conversationId, isNamed }: Pick<HeldFile, 'conversationId' | 'isNamed'>,
  ): ComposerAttachment[] {
    const items = files.map(
      ({ attachment, file }): ComposerAttachment => ({
        ...this.newItem(),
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
    const file = this.uploadable(conversationId, localId);
    if (!file) return;
    if (!keepsStatus) this.changeItem(localId, { status: 'uploading' });
    void this.upload(conversationId, localId);
  }

  failStagedUpload(localId: string, error: string): void {
    const file = this.find(localId);
    if (!file || file.upload || file.isSubmitted) return;
    this.changeItem(localId, { status: 'error', error });
  }

  retry(conversationId: string, localId: string): void {
    const file = this.uploadable(conversationId, localId);
    if (!file) return;
    this.change(localId, { attempt: file.attempt + 1 });
    this.changeItem(localId, { status: 'uploading', error: null, warning: null });
    void this.upload(conversationId, localId);
  }

  /** An upload that still runs finds its file gone, and removes what it brought. */
  remove(localId: string): void {
    const file = this.find(localId);
    if (!file || file.isSubmitted) return;
    this.clear([file.item]);
    this.dropRecord(file, 'attachment');
  }

  /** Uploads what the conversation does not have yet. */
  prepare(conversationId: string, items: PromptAttachment[]): Promise<PromptAttachment[]> {
    return Promise.all(items.map((item) => this.prepareOne(conversationId, item)));
  }

  markSubmitted(items: readonly PromptAttachment[]): void {
    for (const { _localId } of items) this.change(_localId, { isSubmitted: true });
  }

  /** Brings back what went with a prompt that did not leave, into the chat that it belongs to. */
  rollBack(place: string, items: readonly PromptAttachment[]): void {
    for (const { _localId } of items) this.change(_localId, { place, isSubmitted: false });
  }

  /** Forgets files, without a word to the service. */
  clear(items: readonly PromptAttachment[]): void {
    const gone = new Set(items.map(({ _localId }) => _localId));
    this.held.publish((held) => held.filter(({ item }) => !gone.has(item._localId)));
    if (gone.size > 0) this.removeBytes();
  }

  move = (from: string, to: string): void =>
    this.held.publish((held) =>
      held.some(({ place }) => place === from)
        ? held.map((file) => (file.place === from ? { ...file, place: to } : file))
        : held,
    );

  retire(): void {
    this.stopFollowing();
    window.removeEventListener('pagehide', this.leave);
    this.keepUnsent();
    this.isRetired = true;
    this.held.publish([]);
  }

  /** A page that may come back has its files then. */
  private leave = ({ persisted }: PageTransitionEvent): void => {
    if (!persisted) this.keepUnsent();
  };

  private keepUnsent(): void {
    const waiting = this.held
      .getSnapshot()
      .filter((file) => !file.isSubmitted && !storedFile(file));
    this.unsent.keep(waiting.flatMap((file) => unsentUploadOf(file) ?? []));
  }

  private dropRecord(file: HeldFile, what: string): void {
    const upload = unsentUploadOf(file);
    if (upload) this.unsent.discard(upload, what);
  }

  private find = (localId: string): HeldFile | undefined =>
    this.held.getSnapshot().find(({ item }) => item._localId === localId);

  private newItem() {
    const now = new Date();
    return {
      _localId: `composer-attachment-${now.getTime()}-${++this.stagedFiles}`,
      uploaded_at: now.toISOString(),
    };
  }

  private add(
    place: string,
    items: readonly ComposerAttachment[],
    facts: Pick<HeldFile, 'conversationId' | 'isNamed'>,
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
    this.held.publish((held) => [...held, ...added]);
  }

  private change(localId: string, news: Partial<HeldFile>): void {
    this.held.publish((held) =>
      held.map((file) => (file.item._localId === localId ? { ...file, ...news } : file)),
    );
  }

  private changeItem(localId: string, news: Partial<ComposerAttachment>): void {
    const file = this.find(localId);
    if (file) this.change(localId, { item: { ...file.item, ...news } });
  }

  private uploadable(conversationId: string, localId: string): HeldFile | null {
    const file = this.find(localId);
    if (!file?.item._file || file.upload || file.isSubmitted) return null;
    return file.conversationId && file.conversationId !== conversationId ? null : file;
  }

  private refuseRetired(): void {
    if (this.isRetired) throw new Error('Attachment draft is no longer active');
  }

  private async prepareOne(
    conversationId: string,
    given: PromptAttachment,
  ): Promise<PromptAttachment> {
    const { _localId } = given;
    this.refuseRetired();
    await this.find(_localId)?.upload;
    this.refuseRetired();
    const file = this.find(_localId);
    if (!file) return given;
    if (file.conversationId && file.conversationId !== conversationId) {
      if (!file.item._file) throw new Error(OTHER_CONVERSATION);
      this.dropRecord(file, 'restaged attachment');
      this.change(_localId, { attempt: file.attempt + 1, isNamed: false });
      this.changeItem(_localId, { attachment_id: undefined });
    }
    const item = this.find(_localId)?.item ?? given;
    if (!item._file || item.attachment_id) return item;
    await this.upload(conversationId, _localId);
    this.refuseRetired();
    const sent = this.find(_localId)?.item;
    if (sent?.status !== 'ready') throw new Error(sent?.error || 'Upload failed');
    return sent;
  }

  private upload(conversationId: string, localId: string): Promise<void> {
    const upload = this.runUpload(conversationId, localId);
    this.change(localId, { conversationId, upload });
    return upload;
  }

  /** Never rejects: the file itself says what became of it. */
  private async runUpload(conversationId: string, localId: string): Promise<void> {
    const begun = this.find(localId);
    if (!begun?.item._file) return;
    const { attempt } = begun;
    const current = () => {
      const file = this.find(localId);
      return file?.attempt === attempt ? file : null;
    };
    try {
      const chosen = await this.asChosen(localId, begun.item._file);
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
      this.change(localId, { item, upload: null, isNamed: false });
      if (file.item.attachment_id !== record.attachment_id)
        this.dropRecord(file, 'replaced upload');
    } catch (error) {
      if (!current()) return;
      this.change(localId, { upload: null });
      this.changeItem(localId, { status: 'error', error: failureText(error, 'Upload failed') });
    }
  }
}

const withoutMissingTime = ({ uploaded_at, ...record }: AttachmentRecord) => ({
  ...record,
  ...(uploaded_at && { uploaded_at }),
});

/** Null for a file that the service doesn't have, or that a message may name. */
function unsentUploadOf({ conversationId, item, isNamed }: HeldFile): UnsentUpload | null {
  const { attachment_id: attachmentId } = item;
  return conversationId && attachmentId && !isNamed ? { conversationId, attachmentId } : null;
}
