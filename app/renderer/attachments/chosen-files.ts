import { keptTexts } from '../services/kept-texts/texts-of-account';
import type { ComposerAttachment } from './composer-attachment';

/** A file that goes with a half-written prompt, as it outlasts the window: its bytes do not. */
interface ChosenFile {
  filename: string;
  /** What was pasted can't be chosen again. */
  pastedText?: string;
}

async function chosenFile({ filename, _file, _source }: ComposerAttachment): Promise<ChosenFile> {
  return {
    filename,
    ...(_source === 'pasted-text' && _file && { pastedText: await _file.text() }),
  };
}

/** The files of an account's half-written prompts, chat by chat. */
export class ChosenFiles {
  private readonly kept;
  /** Reading a pasted text takes a moment, in which the list may change. */
  private readonly latest = new Map<string, readonly ComposerAttachment[]>();

  constructor(accountId: string | null) {
    this.kept = keptTexts(accountId ?? '');
  }

  list = (): [place: string, files: ChosenFile[]][] =>
    this.kept.list('files').map(([place, text]) => [place, JSON.parse(text)]);

  async keep(place: string, items: readonly ComposerAttachment[]): Promise<void> {
    this.latest.set(place, items);
    const files = await Promise.all(items.map(chosenFile));
    if (this.latest.get(place) !== items) return;
    this.kept.write('files', place, files.length > 0 ? JSON.stringify(files) : null);
  }
}
