import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import type { PermissionPrompt } from '../../../shared/permission-prompt';
import { parseServiceTimestamp } from '../../identity/short-age';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  type AttentionItem,
  attentionSlotKey,
  type ConversationAttention,
  conversationResultAttention,
  inputAttention,
  permissionAttention,
} from './conversation-attention';
import type { SeenAttention } from './seen-attention';

const MOST_READS = 4;

type Chat = Pick<Conversation, 'id'> & { created_at?: unknown };

const createdAtOf = ({ created_at }: Chat) =>
  parseServiceTimestamp(typeof created_at === 'string' ? created_at : null);

/** Finds out which of the listed chats wait for their user. */
export class AttentionTracker {
  readonly attention = createSnapshotStore<ReadonlyMap<string, ConversationAttention>>(new Map());
  private chats = new Map<string, Chat>();
  private running: ReadonlySet<string> = new Set();
  private openId: string | null = null;
  private permissions = new Map<string, AttentionItem>();
  private hasPermissions = false;
  /** What agents wait for, as far as it has been asked for. */
  private readonly inputs = new Map<string, AttentionItem | null>();
  private readonly results = new Map<string, AttentionItem | null>();
  /** At which revision of its actor each result was read. */
  private readonly revisions = new Map<string, number>();
  private readonly waiting = new Set<string>();
  private readonly reading = new Set<string>();

  constructor(
    private readonly seen: SeenAttention,
    /** Answers the id of the request for environment values that waits in the chat. */
    private readonly readInput: (conversationId: string) => Promise<string | null>,
  ) {}

  /** What the sidebar lists, what is at work, and which chat one looks at. */
  list(chats: readonly Chat[], running: ReadonlySet<string>, openId: string | null): void {
    const added = chats.filter(({ id }) => !this.chats.has(id));
    const ended = [...this.running].filter((id) => !running.has(id));
    this.chats = new Map(chats.map((chat) => [chat.id, chat]));
    this.running = running;
    this.openId = openId;
    if (added.length > 0) {
      void this.check(added.map(({ id }) => id));
      void mapWithConcurrency(MOST_READS, added, this.checkInput);
    }
    for (const id of ended) this.readNews(id);
    this.publish();
  }

  /** Reads again what has moved since it was read. */
  check = async (ids: readonly string[] = [...this.chats.keys()]): Promise<void> => {
    const idle = ids.filter((id) => !this.running.has(id));
    if (idle.length === 0) return;
    const statuses = await cloudApi.getActorStatuses(idle).catch(() => ({}));
    for (const [id, { running, actorRevision }] of Object.entries(statuses)) {
      if (!running && this.revisions.get(id) !== actorRevision) {
        this.revisions.set(id, actorRevision);
        this.waiting.add(id);
      }
    }
    this.readNext();
  };

  /** Something has happened in the chat just now. */
  readNews(id: string): void {
    const chat = this.chats.get(id);
    if (!chat) return;
    this.seen.observe(`${id}:result`, null, true, createdAtOf(chat));
    if (this.running.has(id)) return;
    this.waiting.add(id);
    this.readNext();
  }

  takePermissions(prompts: readonly PermissionPrompt[]): void {
    const asked = new Map<string, AttentionItem>();
    for (const { conversationId, requestId } of prompts) {
      if (conversationId) asked.set(conversationId, permissionAttention(requestId));
    }
    for (const id of new Set([...this.chats.keys(), ...asked.keys()])) {
      const item = asked.get(id) ?? null;
      const isLive = this.hasPermissions && item !== null;
      const chat = this.chats.get(id);
      this.seen.observe(
        `${id}:permission`,
        item?.key ?? null,
        isLive,
        chat ? createdAtOf(chat) : null,
      );
    }
    this.permissions = asked;
    this.hasPermissions = true;
    this.publish();
  }

  /** An agent waits for values, or no longer does. */
  takeInput = (id: string, requestId: string | null): void => {
    const chat = this.chats.get(id);
    this.seen.observe(`${id}:input`, null, true, chat ? createdAtOf(chat) : null);
    this.inputs.set(id, requestId === null ? null : inputAttention(requestId));
    this.publish();
  };

  private checkInput = async (chat: Chat): Promise<void> => {
    const requestId = await this.readInput(chat.id).catch(() => null);
    // What was heard meanwhile is newer.
    if (this.inputs.has(chat.id)) return;
    const item = requestId === null ? null : inputAttention(requestId);
    this.seen.observe(`${chat.id}:input`, item?.key ?? null, false, createdAtOf(chat));
    this.inputs.set(chat.id, item);
    this.publish();
  };

  publish = (): void => {
    const next = new Map<string, ConversationAttention>();
    const before = this.attention.getSnapshot();
    for (const id of this.chats.keys()) {
      const result = this.running.has(id) ? null : this.results.get(id);
      const item = this.permissions.get(id) ?? this.inputs.get(id) ?? result;
      if (!item) continue;
      const slotKey = attentionSlotKey(id, item);
      if (id === this.openId && document.visibilityState === 'visible') {
        this.seen.see(slotKey, item.key);
      }
      const unread = this.seen.isUnread(slotKey, item.key);
      const known = before.get(id);
      // Only the rows whose chat has changed are drawn anew.
      const isSame = known?.key === item.key && known.unread === unread;
      next.set(id, isSame ? known : { ...item, unread });
    }
    this.attention.publish(next);
  };

  private readNext(): void {
    for (const id of this.waiting) {
      if (this.reading.size >= MOST_READS) return;
      if (this.reading.has(id)) continue;
      this.waiting.delete(id);
      this.reading.add(id);
      void this.readResult(id).finally(() => {
        this.reading.delete(id);
        this.readNext();
      });
    }
  }

  private async readResult(id: string): Promise<void> {
    const chat = this.chats.get(id);
    if (!chat) return;
    try {
      const projection = await cloudApi.getActorConversationProjection(id, { limit: 1 });
      this.revisions.set(id, projection.control.revision);
      const item = conversationResultAttention(projection);
      this.seen.observe(`${id}:result`, item?.key ?? null, false, createdAtOf(chat));
      this.results.set(id, item);
      this.publish();
    } catch {
      // It shows no mark until it can be read.
      this.revisions.delete(id);
    }
  }
}
