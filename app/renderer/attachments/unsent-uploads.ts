import { cloudApi } from '../services/cloud/cloud-api';
import {
  getWindowStorage,
  parseStoredList,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';
import { isAuthRejection } from '../services/session/api-error';

/** A file in the cloud service that no message refers to. */
export interface UnsentUpload {
  conversationId: string;
  attachmentId: string;
}

/**
 * Deletes files that were uploaded for a prompt that was never sent. If that fails, tries again the next time the
 * account is opened.
 */
export class UnsentUploads {
  private readonly storage = getWindowStorage('localStorage');
  private readonly key: string;

  constructor(accountId: string | null) {
    this.key = `vostrel.unsentUploads.${accountId}`;
    for (const upload of this.read()) this.discard(upload, 'unsent upload');
  }

  /** Stores uploads that should be deleted when the account is next opened. */
  keep(uploads: readonly UnsentUpload[]): void {
    const ids = uploads.map(({ attachmentId }) => attachmentId);
    this.write([
      ...this.read().filter(({ attachmentId }) => !ids.includes(attachmentId)),
      ...uploads,
    ]);
  }

  /** Deletes an upload in the background, because the user doesn't have to wait for that. */
  discard(upload: UnsentUpload, description: string): void {
    this.keep([upload]);
    const forget = () =>
      this.write(this.read().filter(({ attachmentId }) => attachmentId !== upload.attachmentId));
    cloudApi.deleteAttachment(upload.conversationId, upload.attachmentId).then(forget, (error) => {
      console.warn(`[useAttachments] Failed to clean up ${description}:`, error);
      // Gives up if the account isn't allowed to delete the file, because another attempt would fail too.
      if (isAuthRejection(error)) forget();
    });
  }

  private read(): UnsentUpload[] {
    return parseStoredList(readStoredText(this.storage, this.key)) as UnsentUpload[];
  }

  private write(uploads: readonly UnsentUpload[]): void {
    writeStoredText(this.storage, this.key, uploads.length > 0 ? JSON.stringify(uploads) : null);
  }
}
