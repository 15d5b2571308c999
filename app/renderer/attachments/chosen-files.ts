import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { getUnsentTexts } from '../services/kept-texts/texts-of-account';
import type { ComposerAttachment } from './composer-attachment';

/** A file that was uploaded to the cloud service. */
export interface UploadedFile {
  conversationId: string;
  attachment: AttachmentRecord;
  isNamed?: boolean;
}

/** A file of an unsent prompt, as it is stored on this device. */
export interface ChosenFile {
  filename: string;
  size?: number;
  mimeType?: string;
  /** The name of the file's copy on this device. Missing if the entry was stored by an earlier version of the app. */
  localId?: string;
  /** The pasted text from which the file was created, if there is one. */
  pastedText?: string;
  stored?: UploadedFile;
}

interface ComposerFile {
  item: ComposerAttachment;
  conversationId: string | null;
  isNamed: boolean;
}

export function getReusableUpload({
  item,
  conversationId,
  isNamed,
}: ComposerFile): UploadedFile | null {
  const { _file, _source, _localId, processingStatus = 'ready', ...record } = item;
  const { attachment_id, status } = record;
  if (_source || !conversationId || !attachment_id || status !== 'ready') return null;
  const attachment = { ...record, attachment_id, status: processingStatus };
  return { conversationId, attachment, isNamed };
}

async function chosenFile(file: ComposerFile): Promise<ChosenFile> {
  const { filename, size, mime_type: mimeType, _localId: localId, _file, _source } = file.item;
  const stored = getReusableUpload(file);
  return {
    filename,
    size,
    mimeType,
    localId,
    ...(stored && { stored }),
    ...(_source === 'pasted-text' && _file && { pastedText: await _file.text() }),
  };
}

/** Stores the list of files that are attached to an account's unsent prompts, for each chat. */
export class ChosenFiles {
  private readonly kept;
  /**
   * The files that were passed to the latest call of `keep`. An earlier call that hasn't stored its files yet no longer
   * stores them.
   */
  private latest: ReadonlyMap<string, readonly ComposerFile[]> | undefined;

  constructor(accountId: string | null) {
    this.kept = getUnsentTexts(accountId ?? '');
  }

  onChatForgotten = (listener: (conversationId: string) => void) =>
    this.kept.onChatDeleted(listener);

  list = (): [place: string, files: ChosenFile[]][] =>
    this.kept.list('files').map(([place, text]) => [place, JSON.parse(text)]);

  /**
   * Saves the attached files of all chats in a single write. Otherwise, a crash could lose a file while it is being
   * moved to another chat.
   */
  async keep(places: ReadonlyMap<string, readonly ComposerFile[]>): Promise<void> {
    this.latest = places;
    const read = [...places].map(async ([place, held]) => {
      const files = await Promise.all(held.map(chosenFile));
      return { place, text: files.length > 0 ? JSON.stringify(files) : null };
    });
    const texts = await Promise.all(read);
    if (this.latest !== places) return;
    for (const { place, text } of texts) this.kept.write('files', place, text);
    void this.kept.save();
  }
}
