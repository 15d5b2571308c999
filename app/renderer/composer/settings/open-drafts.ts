import { flushSync } from 'react-dom';
import type { AccountDraft } from '../../services/cloud/account-query-client';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';

const joined = (...texts: string[]) => texts.filter((text) => text.trim()).join('\n\n');

/** An account's texts that were begun and not sent, by the chat they belong to. */
export class OpenDrafts implements AccountDraft {
  private readonly kept;
  /** How often a text was put into an editor from outside. */
  private readonly placed = createSnapshotStore(0);
  private readonly tell = () => this.placed.publish((times) => times + 1);
  private lastPut = '';
  /** What the window itself has last written into a draft, and what else stood there. */
  private readonly offered = new Map<string, { own: string; rest: string }>();

  readonly subscribe = this.placed.subscribe;

  constructor(accountId: string | null) {
    this.kept = keptTexts(accountId ?? '');
  }

  textOf(scopeKey: string): string {
    return this.kept.read('draft', scopeKey) ?? '';
  }

  /** What the editor shows already: nobody is told. */
  note(scopeKey: string, text: string): void {
    this.kept.write('draft', scopeKey, text || null);
  }

  put(scopeKey: string, text: string): void {
    const isChanged = text !== this.textOf(scopeKey);
    // An editor takes only what differs from what the page gave it last: first the page catches up.
    if (text && isChanged && text === this.lastPut) flushSync(this.tell);
    this.lastPut = text;
    this.note(scopeKey, text);
    this.tell();
  }

  /** Behind what stands there. */
  add(scopeKey: string, text: string): void {
    this.put(scopeKey, joined(this.textOf(scopeKey), text));
  }

  /** Before what was written since the text was taken. */
  putBack(scopeKey: string, text: string): void {
    this.put(scopeKey, joined(text, this.textOf(scopeKey)));
    // It was written long ago: a crash may take the last moment's words, but not these.
    void this.kept.save();
  }

  /** The window's own text joins what stands there; of its former one only what nobody changed goes. */
  offer(scopeKey: string, text: string): void {
    const held = this.textOf(scopeKey);
    const last = this.offered.get(scopeKey);
    const rest = last && joined(last.own, last.rest) === held ? last.rest : held;
    this.offered.set(scopeKey, { own: text, rest });
    this.put(scopeKey, joined(text, rest));
  }

  /** The chat has got another name. */
  move(from: string, to: string): void {
    const text = this.textOf(from);
    if (!text) return;
    this.note(to, joined(this.textOf(to), text));
    this.note(from, '');
  }

  /** The chat did not get that name: before what stands there, which may be on screen. */
  giveBack(from: string, to: string): void {
    const text = this.textOf(from);
    if (!text) return;
    this.note(from, '');
    this.putBack(to, text);
  }

  /** They wait for the account. */
  retire(): void {}
}
