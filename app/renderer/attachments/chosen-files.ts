import type { AttachmentRecord } from '../services/cloud/attachments/attachment-records';
import { keptTexts } from '../services/kept-texts/texts-of-account';
import type { ComposerAttachment } from './composer-attachment';

/** Where the service keeps a file for longer than a window. */
interface Stored {
  conversationId: string;
  attachment: AttachmentRecord;
  /** A message may name it. */
  isNamed?: boolean;
}

/** A file that goes with a half-written prompt, as it outlasts the window. */
export interface ChosenFile {
  filename: string;
  size?: number;
  mimeType?: string;
  /** Names its bytes; earlier versions kept none. */
  localId?: string;
  /** What was pasted can't be chosen again. */
  pastedText?: string;
  stored?: Stored;
}

interface HeldFile {
  item: ComposerAttachment;
  conversationId: string | null;
  isNamed: boolean;
}

export function storedFile({ item, conversationId, isNamed }: HeldFile): Stored | null {
  const { _file, _source, _localId, processingStatus = 'ready', ...record } = item;
  const { attachment_id, status } = record;
  // What the window made itself is made anew.
  if (_source || !conversationId || !attachment_id || status !== 'ready') return null;
  const attachment = { ...record, attachment_id, status: processingStatus };
  return { conversationId, attachment, isNamed };
}

async function chosenFile(held: HeldFile): Promise<ChosenFile> {
  const { filename, size, mime_type: mimeType, _localId: localId, _file, _source } = held.item;
  const stored = storedFile(held);
  return {
    filename,
    size,
    mimeType,
    localId,
    ...(stored && { stored }),
    ...(_source === 'pasted-text' && _file && { pastedText: await _file.text() }),
  };
}

/** The files of an account's half-written prompts, chat by chat. */
export class ChosenFiles {
  private readonly kept;
  /** Reading a pasted text takes a moment, in which the list may change. */
  private latest: ReadonlyMap<string, readonly HeldFile[]> | undefined;

  constructor(accountId: string | null) {
    this.kept = keptTexts(accountId ?? '');
  }

  onChatForgotten = (listener: (conversationId: string) => void) =>
    this.kept.onChatForgotten(listener);

  list = (): [place: string, files: ChosenFile[]][] =>
    this.kept.list('files').map(([place, text]) => [place, JSON.parse(text)]);

  /** All in one step: a crash takes no file that is changing places. */
  async keep(places: ReadonlyMap<string, readonly HeldFile[]>): Promise<void> {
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
