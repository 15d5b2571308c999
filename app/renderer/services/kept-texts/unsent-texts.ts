import type { KeptTexts as Texts } from '../../../shared/channels/kept-texts';
import { onBeforePageUnload } from '../on-before-page-unload';
import { getUnsentTextStorage } from './text-storage';

/** The delay before a change is stored, so that several quick changes are stored together. */
const TRANSFER_DELAY_MS = 200;
/** How long new texts for a deleted chat are ignored, because its page may still be open and try to store them. */
const IGNORE_DELETED_CHAT_MS = 5000;

/**
 * The purpose of an unsent text, such as a chat's draft. It is the first part of the text's storage key. The second
 * part, `place`, ends with the chat's ID if there is one.
 */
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

const getTextName = (kind: TextKind, place: string) => `${kind}/${place}`;

/**
 * Stores the texts that a user hasn't sent yet, and a few other values, such as the last route. Changes are saved after
 * a short delay, so that a crash loses very little.
 */
export class UnsentTexts {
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
    onBeforePageUnload(() => {
      // From now on, each change is stored immediately, because editors may write their last texts while the window
      // closes.
      this.isLeaving = true;
      return this.storeChanges();
    });
  }

  read(kind: TextKind, place: string): string | null {
    return this.texts.get(getTextName(kind, place)) ?? null;
  }

  /** Returns all stored texts of the given kind, each with the key (`place`) under which it was stored. */
  list(kind: TextKind): [place: string, text: string][] {
    const start = getTextName(kind, '');
    return [...this.texts]
      .filter(([name]) => name.startsWith(start))
      .map(([name, text]) => [name.slice(start.length), text]);
  }

  /** Stores a text, or deletes it if `text` is null or empty. */
  write(kind: TextKind, place: string, text: string | null): void {
    if (text === this.read(kind, place)) return;
    if (text && [...this.goneChats].some((id) => place.endsWith(id))) return;
    this.setText(getTextName(kind, place), text);
    if (this.isLeaving) void this.storeChanges();
    else this.timer ??= setTimeout(this.storeChanges, TRANSFER_DELAY_MS);
  }

  /** Calls the listener with the ID of each deleted chat, so that it can delete other data of the chat. */
  onChatDeleted(listener: (conversationId: string) => void): () => void {
    this.followers.add(listener);
    return () => void this.followers.delete(listener);
  }

  /**
   * Deletes all texts of a deleted chat. Also ignores new texts for a few seconds, because the chat's page may still be
   * open.
   */
  deleteTextsOfChat(conversationId: string): void {
    this.goneChats.add(conversationId);
    setTimeout(() => this.goneChats.delete(conversationId), IGNORE_DELETED_CHAT_MS);
    for (const name of Array.from(this.texts.keys())) {
      if (name.endsWith(conversationId)) this.setText(name, null);
    }
    for (const follower of this.followers) follower(conversationId);
    void this.storeChanges();
  }

  /** Saves all texts to the disk, and returns whether that succeeded. */
  async save(): Promise<boolean> {
    await this.storeChanges();
    return getUnsentTextStorage()
      .save(this.accountId)
      .catch(() => false);
  }

  private setText(name: string, text: string | null): void {
    if (text) this.texts.set(name, text);
    else this.texts.delete(name);
    this.changed.add(name);
  }

  private storeChanges = async (): Promise<void> => {
    clearTimeout(this.timer);
    this.timer = undefined;
    const names = [...this.changed];
    if (names.length === 0) return;
    this.changed.clear();
    const changes = names.map((name) => [name, this.texts.get(name) ?? null]);
    try {
      await getUnsentTextStorage().keep(this.accountId, Object.fromEntries(changes));
    } catch {
      for (const name of names) this.changed.add(name);
    }
  };
}
