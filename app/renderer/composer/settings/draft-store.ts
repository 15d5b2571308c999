import { flushSync } from 'react-dom';
import type { PromptDrafts } from '../../services/cloud/account-query-client';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';

const joinParagraphs = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');

/** The unsent texts of an account, by the chats they belong to. */
export class DraftStore implements PromptDrafts {
  private readonly kept;
  /** Changes whenever a draft is changed by something other than the editor, which then has to show the new text. */
  private readonly outsideChanges = createSnapshotStore(0);
  private readonly notifySubscribers = () => this.outsideChanges.publish((times) => times + 1);
  private lastPut = '';
  private readonly offered = new Map<string, { own: string; rest: string }>();

  readonly subscribe = this.outsideChanges.subscribe;

  constructor(accountId: string | null) {
    this.kept = getUnsentTexts(accountId ?? '');
  }

  getText(scopeKey: string): string {
    return this.kept.read('draft', scopeKey) ?? '';
  }

  /** Stores a text without notifying subscribers, because the editor already shows it. */
  storeText(scopeKey: string, text: string): void {
    this.kept.write('draft', scopeKey, text || null);
  }

  replaceText(scopeKey: string, text: string): void {
    const isChanged = text !== this.getText(scopeKey);
    // If the editor is given the same text twice in a row, it ignores the second one, even if the user has changed the
    // text in between. This line first gives the editor the changed text, so that it then accepts `text`.
    if (text && isChanged && text === this.lastPut) flushSync(this.notifySubscribers);
    this.lastPut = text;
    this.storeText(scopeKey, text);
    this.notifySubscribers();
  }

  /** Appends a text to the draft. */
  add(scopeKey: string, text: string): void {
    this.replaceText(scopeKey, joinParagraphs(this.getText(scopeKey), text));
  }

  /** Restores a text that could not be sent, and inserts it before any text that was written since. */
  restoreText(scopeKey: string, text: string): void {
    this.replaceText(scopeKey, joinParagraphs(text, this.getText(scopeKey)));
    void this.kept.save();
  }

  /**
   * Suggests a text at the beginning of the draft. It replaces the previous suggestion, unless the user has edited the
   * draft since.
   */
  offerText(scopeKey: string, text: string): void {
    const draft = this.getText(scopeKey);
    const lastOffer = this.offered.get(scopeKey);
    const rest =
      lastOffer && joinParagraphs(lastOffer.own, lastOffer.rest) === draft ? lastOffer.rest : draft;
    this.offered.set(scopeKey, { own: text, rest });
    this.replaceText(scopeKey, joinParagraphs(text, rest));
  }

  move(from: string, to: string): void {
    const text = this.getText(from);
    if (!text) return;
    this.storeText(to, joinParagraphs(this.getText(to), text));
    this.storeText(from, '');
  }

  /** Moves a draft back to its previous key, and inserts it before any text that is already stored there. */
  moveBack(from: string, to: string): void {
    const text = this.getText(from);
    if (!text) return;
    this.storeText(from, '');
    this.restoreText(to, text);
  }

  /** Does nothing, because the drafts are kept when the user switches to another account. */
  retire(): void {}
}
