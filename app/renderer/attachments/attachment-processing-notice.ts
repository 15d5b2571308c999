import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import type { ComposerAttachment } from './composer-attachment';

interface ProcessedFile {
  status: ComposerAttachment['status'];
  processingStatus?: AttachmentRecord['status'];
  error?: string | null;
  warning?: string | null;
  isLost?: boolean;
}

/** Adds a period if the text from the cloud service has none, because more text follows. */
const asSentence = (text: string) => (/[.!?…]$/.test(text) ? text : `${text}.`);

/** Explains to the user why the agent gets a file only partly or not at all. Returns null if there is no problem. */
export function attachmentProcessingNotice({
  status,
  processingStatus,
  error,
  warning,
  isLost,
}: ProcessedFile): { label: string; message: string } | null {
  if (isLost && error) return { label: 'Attach again', message: error };
  if (status === 'uploading') return null;
  if (processingStatus === 'partial') {
    const what = warning || error || 'Some content could not be processed.';
    return {
      label: 'Partly processed',
      message: `${asSentence(what)} Attach the missing content separately or paste the relevant text.`,
    };
  }
  if (status !== 'error' && processingStatus !== 'failed') return null;
  return {
    label: 'Failed',
    message: `${asSentence(error || 'File processing failed')} Remove and attach a corrected copy, or paste the relevant text.`,
  };
}
