import type { KeptTexts as Texts } from '../../../shared/channels/kept-texts';
import { beforeLeaving } from '../before-leaving';
import { textKeeper } from './text-keeper';

/** From a change to the keeper, which brings it to the disk soon after. */
const HAND_OVER_AFTER_MS = 200;
/** So long the page of a chat that is gone may still tell what was written there. */
const CLOSES_WITHIN_MS = 5000;

/** What kinds of texts there are; the place, which ends with the chat's id, says where they belong. */
export type TextKind =
  | 'brief'
  | 'comment'
  | 'commit'
  | 'draft'
  | 'edit'
  | 'files'
  | 'leaving'
  | 'preview'
  | 'publish'
  | 'quotes'
  | 'recall'
  | 'route'
  | 'sent'
  | 'setup'
  | 'task'
  | 'unsent';

const nameOf = (kind: TextKind, place: string) => `${kind}/${place}`;

/**
 * What the account's user wrote and has not given away yet. The page has it in memory; each change
 * is handed over to be kept, so that no crash takes more than the last moment.
 */
export class KeptTexts {
  private readonly texts: Map<string, string>;
  private readonly changed = new Set<string>();
  private readonly goneChats = new Set<string>();
  private readonly followers = new Set<(conversationId: string) => void>();
  private isLeaving = false;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly accountId: string,
    texts: Texts = {},
  ) {
    this.texts = new Map(Object.entries(texts).filter(([, text]) => text.trim()));
    beforeLeaving(() => {
      // The editors write down their last words in the same moment.
      this.isLeaving = true;
      return this.handOver();
    });
  }

  read(kind: TextKind, place: string): string | null {
    return this.texts.get(nameOf(kind, place)) ?? null;
  }

  /** All of a kind, by their places. */
  list(kind: TextKind): [place: string, text: string][] {
    const start = nameOf(kind, '');
    return [...this.texts]
      .filter(([name]) => name.startsWith(start))
      .map(([name, text]) => [name.slice(start.length), text]);
  }

  /** Without a text nothing is kept there. */
  write(kind: TextKind, place: string, text: string | null): void {
    if (text === this.read(kind, place)) return;
    if (text && [...this.goneChats].some((id) => place.endsWith(id))) return;
    this.change(nameOf(kind, place), text);
    if (this.isLeaving) void this.handOver();
    else this.timer ??= setTimeout(this.handOver, HAND_OVER_AFTER_MS);
  }

  /** For whoever holds more of a chat than its texts: the listener hears of each one that is gone. */
  onChatForgotten(listener: (conversationId: string) => void): () => void {
    this.followers.add(listener);
    return () => void this.followers.delete(listener);
  }

  /** The chat is gone: nothing of it stays, also of what its page has not told yet. */
  forgetChat(conversationId: string): void {
    this.goneChats.add(conversationId);
    setTimeout(() => this.goneChats.delete(conversationId), CLOSES_WITHIN_MS);
    for (const name of Array.from(this.texts.keys())) {
      if (name.endsWith(conversationId)) this.change(name, null);
    }
    for (const follower of this.followers) follower(conversationId);
    void this.handOver();
  }

  /** Whether all that was written so far would be there after a crash. */
  async save(): Promise<boolean> {
    await this.handOver();
    return textKeeper()
      .save(this.accountId)
      .catch(() => false);
  }

  private change(name: string, text: string | null): void {
    if (text) this.texts.set(name, text);
    else this.texts.delete(name);
    this.changed.add(name);
  }

  private handOver = async (): Promise<void> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    const names = [...this.changed];
    if (names.length === 0) return;
    this.changed.clear();
    const changes = names.map((name) => [name, this.texts.get(name) ?? null]);
    try {
      await textKeeper().keep(this.accountId, Object.fromEntries(changes));
    } catch {
      // They go along with the next ones. The keeper tells the user.
      for (const name of names) this.changed.add(name);
    }
  };
}
