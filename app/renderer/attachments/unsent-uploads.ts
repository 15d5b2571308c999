import { cloudApi } from '../services/cloud/cloud-api';
import {
  parseStoredList,
  readStored,
  windowStorage,
  writeStored,
} from '../services/navigation/window-storage';
import { isAuthRejection } from '../services/session/api-error';

/** A file that the service has, and that no message names. */
export interface UnsentUpload {
  conversationId: string;
  attachmentId: string;
}

/**
 * Deletes what an account uploaded and did not send. What can't be deleted at once, as the window
 * closes, the account signs out or the network is away, is deleted when the account is back.
 */
export class UnsentUploads {
  private readonly storage = windowStorage('localStorage');
  private readonly key: string;

  constructor(accountId: string | null) {
    this.key = `vostrel.unsentUploads.${accountId}`;
    for (const upload of this.read()) this.discard(upload, 'unsent upload');
  }

  /** For the next time. */
  keep(uploads: readonly UnsentUpload[]): void {
    const ids = uploads.map(({ attachmentId }) => attachmentId);
    this.write([
      ...this.read().filter(({ attachmentId }) => !ids.includes(attachmentId)),
      ...uploads,
    ]);
  }

  /** In the background: the user is done with it already. */
  discard(upload: UnsentUpload, what: string): void {
    this.keep([upload]);
    const forget = () =>
      this.write(this.read().filter(({ attachmentId }) => attachmentId !== upload.attachmentId));
    cloudApi.deleteAttachment(upload.conversationId, upload.attachmentId).then(forget, (error) => {
      console.warn(`[useAttachments] Failed to clean up ${what}:`, error);
      // Whoever may not delete it now may not do so later.
      if (isAuthRejection(error)) forget();
    });
  }

  private read(): UnsentUpload[] {
    return parseStoredList(readStored(this.storage, this.key)) as UnsentUpload[];
  }

  private write(uploads: readonly UnsentUpload[]): void {
    writeStored(this.storage, this.key, uploads.length > 0 ? JSON.stringify(uploads) : null);
  }
}
