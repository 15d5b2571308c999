/*
 * Combines permission prompts, input requests and agents' results into at most one attention
 * marker per listed chat. `list` supplies the chats and starts the first reads for new ones.
 * `check` and `handleActivity` put chats into `waiting`, from which `loadNextResults` starts a
 * limited number of reads. The outcomes are reported to `seen`, which decides what is unread, and
 * `publish` then rebuilds the `attention` map that subscribers read.
 */
import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import type { PermissionPrompt } from '../../../shared/permission-prompt';
import { parseServiceTimestamp } from '../../identity/format-age';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  attentionSlotKey,
  type ChatAttentionMarker,
  type ConversationAttention,
  conversationResultAttention,
  createInputRequiredMarker,
  createPermissionRequiredMarker,
} from './conversation-attention';
import type { SeenAttention } from './seen-attention';

/**
 * Limits the result reads of the whole tracker and, separately, the input reads started by each
 * call of `list`.
 */
const MAX_CONCURRENT_READS = 4;

type Chat = Pick<Conversation, 'id'> & { created_at?: unknown };

const getCreationTime = ({ created_at }: Chat) =>
  parseServiceTimestamp(typeof created_at === 'string' ? created_at : null);

/** Determines which of the listed chats need the user's attention. */
export class AttentionTracker {
  readonly attention = createSnapshotStore<ReadonlyMap<string, ConversationAttention>>(new Map());
  private chats = new Map<string, Chat>();
  private running: ReadonlySet<string> = new Set();
  private openId: string | null = null;
  private permissions = new Map<string, ChatAttentionMarker>();
  private hasPermissions = false;
  /**
   * A missing entry means that the chat's input request isn't known yet, while null means that
   * there is none. `loadInputRequest` relies on this difference.
   */
  private readonly inputs = new Map<string, ChatAttentionMarker | null>();
  private readonly results = new Map<string, ChatAttentionMarker | null>();
  private readonly revisions = new Map<string, number>();
  private readonly waiting = new Set<string>();
  private readonly reading = new Set<string>();

  constructor(
    private readonly seen: SeenAttention,
    /** Returns the ID of the request if an agent in this chat is waiting for environment values, and null otherwise. */
    private readonly readInput: (conversationId: string) => Promise<string | null>,
  ) {}

  list(chats: readonly Chat[], running: ReadonlySet<string>, openId: string | null): void {
    // New chats and ended runs are found by comparing with the previous values, so both must be
    // computed before the fields are replaced. The calls further down need the new values: `check`
    // skips running chats, and `handleActivity` ignores unlisted ones.
    const added = chats.filter(({ id }) => !this.chats.has(id));
    const endedIds = [...this.running].filter((id) => !running.has(id));
    this.chats = new Map(chats.map((chat) => [chat.id, chat]));
    this.running = running;
    this.openId = openId;
    if (added.length > 0) {
      void this.check(added.map(({ id }) => id));
      void mapWithConcurrency(MAX_CONCURRENT_READS, added, this.loadInputRequest);
    }
    for (const id of endedIds) this.handleActivity(id);
    this.publish();
  }

  /**
   * Checks which of the chats with the given IDs have changed, and loads the latest results of their agents. Checks all
   * known chats by default.
   */
  check = async (ids: readonly string[] = [...this.chats.keys()]): Promise<void> => {
    const idle = ids.filter((id) => !this.running.has(id));
    if (idle.length === 0) return;
    // If the request fails, no chats are added and their revisions stay as they are, so a later
    // check can still find the changes.
    const statuses = await cloudApi.getActorStatuses(idle).catch(() => ({}));
    for (const [id, { running, actorRevision }] of Object.entries(statuses)) {
      // With a stored revision of 7, a status of 7 is skipped and 8 is queued. A chat without a
      // stored revision is queued too.
      if (!running && this.revisions.get(id) !== actorRevision) {
        this.revisions.set(id, actorRevision);
        this.waiting.add(id);
      }
    }
    this.loadNextResults();
  };

  /**
   * Queues the chat without comparing revisions. While it is still running, only the activity is
   * recorded, and its result is loaded after `list` reports that the run has ended.
   */
  handleActivity(id: string): void {
    const chat = this.chats.get(id);
    if (!chat) return;
    this.seen.observe(`${id}:result`, null, true, getCreationTime(chat));
    if (this.running.has(id)) return;
    this.waiting.add(id);
    this.loadNextResults();
  }

  /**
   * Expects the complete set of prompts, because chats that are missing from it lose their marker.
   * If a chat has several prompts, the last one counts.
   */
  setPermissionRequests(prompts: readonly PermissionPrompt[]): void {
    const requested = new Map<string, ChatAttentionMarker>();
    for (const { conversationId, requestId } of prompts) {
      if (conversationId) requested.set(conversationId, createPermissionRequiredMarker(requestId));
    }
    for (const id of new Set([...this.chats.keys(), ...requested.keys()])) {
      const item = requested.get(id) ?? null;
      // Prompts in the first call may have been open before the tracker started, so they aren't
      // reported as live.
      const isLive = this.hasPermissions && item !== null;
      const chat = this.chats.get(id);
      this.seen.observe(
        `${id}:permission`,
        item?.key ?? null,
        isLive,
        chat ? getCreationTime(chat) : null,
      );
    }
    this.permissions = requested;
    this.hasPermissions = true;
    this.publish();
  }

  setInputRequest = (id: string, requestId: string | null): void => {
    const chat = this.chats.get(id);
    this.seen.observe(`${id}:input`, null, true, chat ? getCreationTime(chat) : null);
    this.inputs.set(id, requestId === null ? null : createInputRequiredMarker(requestId));
    this.publish();
  };

  private loadInputRequest = async (chat: Chat): Promise<void> => {
    const requestId = await this.readInput(chat.id).catch(() => null);
    // `setInputRequest` may have stored a newer value during the read. That value wins, even if it
    // is null.
    if (this.inputs.has(chat.id)) return;
    const item = requestId === null ? null : createInputRequiredMarker(requestId);
    this.seen.observe(`${chat.id}:input`, item?.key ?? null, false, getCreationTime(chat));
    this.inputs.set(chat.id, item);
    this.publish();
  };

  publish = (): void => {
    const newAttention = new Map<string, ConversationAttention>();
    const previousAttention = this.attention.getSnapshot();
    for (const id of this.chats.keys()) {
      const result = this.running.has(id) ? null : this.results.get(id);
      // A permission prompt comes before an input request, and both come before a result. Results
      // are hidden while the chat is running.
      const item = this.permissions.get(id) ?? this.inputs.get(id) ?? result;
      if (!item) continue;
      const slotKey = attentionSlotKey(id, item);
      // Must come before `isUnread`, so that the chat the user is looking at isn't published as
      // unread.
      if (id === this.openId && document.visibilityState === 'visible') {
        this.seen.markAsSeen(slotKey, item.key);
      }
      const unread = this.seen.isUnread(slotKey, item.key);
      const previousItem = previousAttention.get(id);
      // Reuses the previous object if nothing has changed, so that the chat's row doesn't render again.
      const isSame = previousItem?.key === item.key && previousItem.unread === unread;
      newAttention.set(id, isSame ? previousItem : { ...item, unread });
    }
    this.attention.publish(newAttention);
  };

  private loadNextResults(): void {
    for (const id of this.waiting) {
      if (this.reading.size >= MAX_CONCURRENT_READS) return;
      // A chat that is queued again during its own read stays in `waiting`. It is read once more
      // when the current read ends, so its latest activity isn't missed.
      if (this.reading.has(id)) continue;
      this.waiting.delete(id);
      this.reading.add(id);
      void this.loadResult(id).finally(() => {
        this.reading.delete(id);
        this.loadNextResults();
      });
    }
  }

  private async loadResult(id: string): Promise<void> {
    const chat = this.chats.get(id);
    if (!chat) return;
    try {
      const projection = await cloudApi.getActorConversationProjection(id, { limit: 1 });
      this.revisions.set(id, projection.control.revision);
      const item = conversationResultAttention(projection);
      this.seen.observe(`${id}:result`, item?.key ?? null, false, getCreationTime(chat));
      this.results.set(id, item);
      this.publish();
    } catch {
      // Forgets the revision so that the next `check` queues the chat again. The previous result
      // stays in place until then.
      this.revisions.delete(id);
    }
  }
}
