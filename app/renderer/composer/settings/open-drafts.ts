import { flushSync } from 'react-dom';
import {
  type ComposerDrafts,
  isSessionOnlyDraftKey,
  readComposerDrafts,
  readSessionComposerDrafts,
  withComposerDraft,
  writeComposerDrafts,
  writeSessionComposerDrafts,
} from '../../services/navigation/composer-drafts';
import { createSnapshotStore } from '../../services/snapshot-store';

const SAVE_DELAY_MS = 250;

const joined = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');

/**
 * Texts that were begun and not sent, by the chat they belong to. They outlive the page that they
 * were written on, and are stored as soon as the typing rests.
 */
export class OpenDrafts {
  private texts: ComposerDrafts = { ...readComposerDrafts(), ...readSessionComposerDrafts() };
  private readonly unsaved = new Map<string, ReturnType<typeof setTimeout>>();
  /** How often a text was put into an editor from outside. */
  private readonly placed = createSnapshotStore(0);

  private readonly tell = () => this.placed.publish((times) => times + 1);
  private lastPut = '';

  readonly subscribe = this.placed.subscribe;

  textOf(scopeKey: string): string {
    return this.texts[scopeKey] ?? '';
  }

  /** What the editor shows already: nobody is told. */
  note(scopeKey: string, text: string): void {
    this.texts = withComposerDraft(this.texts, scopeKey, text);
    clearTimeout(this.unsaved.get(scopeKey));
    this.unsaved.set(
      scopeKey,
      setTimeout(() => this.save(scopeKey), SAVE_DELAY_MS),
    );
  }

  put(scopeKey: string, text: string): void {
    const isChanged = text !== this.textOf(scopeKey);
    // An editor takes only what differs from what the page gave it last: first the page catches up.
    if (text && isChanged && text === this.lastPut) flushSync(this.tell);
    this.lastPut = text;
    this.note(scopeKey, text);
    this.tell();
  }

  /** Before what was written since the text was taken. */
  putBack(scopeKey: string, text: string): void {
    this.put(scopeKey, joined(text, this.textOf(scopeKey)));
  }

  /** The chat has got another name. */
  move(from: string, to: string): void {
    const text = this.textOf(from);
    if (!text) return;
    this.note(to, joined(this.textOf(to), text));
    this.note(from, '');
  }

  save(scopeKey: string): void {
    const timer = this.unsaved.get(scopeKey);
    if (timer === undefined) return;
    clearTimeout(timer);
    this.unsaved.delete(scopeKey);
    // Another window may have written to the same store.
    const [read, write] = isSessionOnlyDraftKey(scopeKey)
      ? [readSessionComposerDrafts, writeSessionComposerDrafts]
      : [readComposerDrafts, writeComposerDrafts];
    write(withComposerDraft(read(), scopeKey, this.textOf(scopeKey)));
  }

  saveAll(): void {
    for (const scopeKey of [...this.unsaved.keys()]) this.save(scopeKey);
  }
}
