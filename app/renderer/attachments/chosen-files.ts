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
interface ChosenFile {
  filename: string;
  /** What was pasted can't be chosen again. */
  pastedText?: string;
  /** Without it the file has to be chosen again: the window took its bytes along. */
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
  const { filename, _file, _source } = held.item;
  const stored = storedFile(held);
  return {
    filename,
    ...(stored && { stored }),
    ...(_source === 'pasted-text' && _file && { pastedText: await _file.text() }),
  };
}

/** The files of an account's half-written prompts, chat by chat. */
export class ChosenFiles {
  private readonly kept;
  /** Reading a pasted text takes a moment, in which the list may change. */
  private readonly latest = new Map<string, readonly HeldFile[]>();

  constructor(accountId: string | null) {
    this.kept = keptTexts(accountId ?? '');
  }

  list = (): [place: string, files: ChosenFile[]][] =>
    this.kept.list('files').map(([place, text]) => [place, JSON.parse(text)]);

  async keep(place: string, held: readonly HeldFile[]): Promise<void> {
    this.latest.set(place, held);
    const files = await Promise.all(held.map(chosenFile));
    if (this.latest.get(place) !== held) return;
    this.kept.write('files', place, files.length > 0 ? JSON.stringify(files) : null);
  }
}
