import { isSameJson } from '../conversation/actor/same-json';
import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { cloudApi } from '../services/cloud/cloud-api';
import { createSnapshotStore } from '../services/snapshot-store';
import type { ComposerAttachment } from './composer-attachment';
import { downloadAndVerifyAttachment } from './download-verified-attachment';
import type { AttachmentListing } from './resolve-attachment';

const CONFIRM_INTERVAL_MS = 250;
const RETRY_MS = 1000;
const MAX_RETRY_MS = 30_000;
const MAX_MISSES = 2;
const MAX_CACHED_CONTENTS = 8;

/** A new upload that the cloud service's list may not contain yet. */
interface Unconfirmed {
  record: AttachmentRecord;
  /**
   * How many requests for the list of files had been sent when the upload began. The responses to these requests can't
   * contain the new file.
   */
  readsBefore: number;
  misses: number;
}

/** The files that the messages of a conversation refer to. */
export class ConversationAttachments {
  private readonly listing = createSnapshotStore<AttachmentListing>({
    state: 'loading',
    records: [],
  });
  private readonly unconfirmed = new Map<string, Unconfirmed>();
  private readonly contents = new Map<string, Promise<Uint8Array<ArrayBuffer>>>();
  private reads = 0;
  private failures = 0;

  constructor(private readonly conversationId: string | null) {
    if (!conversationId) this.publish({ state: 'ready', records: [] });
  }

  subscribe = this.listing.subscribe;
  getSnapshot = this.listing.getSnapshot;

  /** Requests the list of files repeatedly until it contains all recent uploads. Returns a function that stops this. */
  read(): () => void {
    const { conversationId } = this;
    if (!conversationId) return () => {};
    let isOver = false;
    let timer: ReturnType<typeof setTimeout>;
    const requestList = async () => {
      const read = ++this.reads;
      try {
        const records = await cloudApi.listAttachments(conversationId);
        if (isOver) return;
        this.failures = 0;
        const missing = this.listUnconfirmed(records, read);
        this.publish({ state: 'ready', records: [...records, ...missing] });
        if (missing.length > 0) timer = setTimeout(requestList, CONFIRM_INTERVAL_MS);
      } catch (error) {
        if (isOver) return;
        this.publish({ ...this.getSnapshot(), state: 'error' });
        console.warn('[attachments] Failed to load attachment metadata:', error);
        timer = setTimeout(requestList, Math.min(MAX_RETRY_MS, RETRY_MS * 2 ** this.failures++));
      }
    };
    void requestList();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }

  /**
   * After a message was sent, adds its files to the list of the conversation's files, so that the message shows them
   * immediately.
   */
  remember = (items: readonly ComposerAttachment[]): void => {
    const records = items.flatMap((item): AttachmentRecord[] => {
      const { attachment_id, filename, size, mime_type, processingStatus } = item;
      if (!attachment_id) return [];
      const status = processingStatus ?? (item.status === 'ready' ? 'ready' : 'failed');
      const error = (status === 'partial' && item.warning) || item.error;
      const { content_hash, generation, uploaded_at } = item;
      const facts = { content_hash, generation, uploaded_at };
      return [{ attachment_id, filename, size, mime_type, status, error, ...facts }];
    });
    for (const record of records) {
      this.unconfirmed.set(record.attachment_id, { record, readsBefore: this.reads, misses: 0 });
    }
    const knownRecords = this.getSnapshot().records;
    const isNew = (record: AttachmentRecord) =>
      !knownRecords.some(({ attachment_id }) => attachment_id === record.attachment_id);
    this.publish({ state: 'ready', records: [...knownRecords, ...records.filter(isNew)] });
  };

  /**
   * Downloads the content of a file. Simultaneous requests share one download, and the most recently used contents are
   * cached.
   */
  load = (attachment: AttachmentRecord): Promise<Uint8Array<ArrayBuffer>> => {
    if (!this.conversationId) {
      return Promise.reject(new Error('Open the source conversation to view this attachment.'));
    }
    const { attachment_id, generation, content_hash } = attachment;
    const key = [attachment_id, generation, content_hash].join(':');
    const content =
      this.contents.get(key) ?? downloadAndVerifyAttachment(this.conversationId, attachment);
    this.contents.delete(key);
    this.contents.set(key, content);
    content.catch(() => this.contents.get(key) === content && this.contents.delete(key));
    const [oldest] = this.contents.keys();
    if (this.contents.size > MAX_CACHED_CONTENTS && oldest !== undefined)
      this.contents.delete(oldest);
    return content;
  };

  private listUnconfirmed(records: readonly AttachmentRecord[], read: number): AttachmentRecord[] {
    for (const [id, entry] of this.unconfirmed) {
      const isListed = records.some(({ attachment_id }) => attachment_id === id);
      if (read > entry.readsBefore) entry.misses++;
      if (isListed || entry.misses >= MAX_MISSES) this.unconfirmed.delete(id);
    }
    return [...this.unconfirmed.values()].map(({ record }) => record);
  }

  /** Keeps the same object for an unchanged list, so that the rows with files aren't rendered again. */
  private publish(next: AttachmentListing): void {
    this.listing.publish((held) => (isSameJson(held, next) ? held : next));
  }
}
