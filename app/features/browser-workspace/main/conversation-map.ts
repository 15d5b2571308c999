import { DRAFT_CHAT_ID_PREFIX } from '../contract/browser-workspace';

const MAX_ENTRIES = 500;
const MAX_AGE_MS = 720 * 60 * 60 * 1000;

interface Entry {
  workspaceId: string;
  /**
   * The time of the chat's last use. Chats without this time don't expire, but are the first to be removed if there are
   * too many.
   */
  accessedAt?: string;
  /** Whether the chat is archived. It doesn't need a running preview until the user opens it again. */
  isResting?: boolean;
}

const timeOf = ({ accessedAt }: Entry): number => Date.parse(accessedAt ?? '') || 0;

/** Remembers which browser workspace each recently used chat has. */
export class BrowserWorkspaceConversationMap {
  private readonly chats = new Map<string, Entry>();

  get = (conversationId: string): string | null =>
    this.chats.get(conversationId)?.workspaceId ?? null;

  set(conversationId: string, workspaceId: string): void {
    this.chats.set(conversationId, { workspaceId, accessedAt: new Date().toISOString() });
  }

  delete = (conversationId: string): boolean => this.chats.delete(conversationId);

  chatsOf = (workspaceId: string): string[] =>
    [...this.chats].flatMap(([id, entry]) => (entry.workspaceId === workspaceId ? id : []));

  /**
   * Returns the chats that may need the workspace's preview. Archived chats and chats without a message don't need
   * it.
   */
  getChatsNeedingPreview = (workspaceId: string): string[] =>
    this.chatsOf(workspaceId).filter(
      (id) => !id.startsWith(DRAFT_CHAT_ID_PREFIX) && !this.isArchived(id),
    );

  isPreviewNeeded = (workspaceId: string): boolean =>
    this.getChatsNeedingPreview(workspaceId).length > 0;

  isArchived = (conversationId: string): boolean =>
    this.chats.get(conversationId)?.isResting === true;

  markArchived(conversationId: string): void {
    const entry = this.chats.get(conversationId);
    if (entry) entry.isResting = true;
  }

  hydrate(
    workspaceIds: Record<string, string>,
    accessTimes: Record<string, string> = {},
    resting: readonly string[] = [],
  ): void {
    for (const [conversationId, workspaceId] of Object.entries(workspaceIds)) {
      const accessedAt = accessTimes[conversationId];
      const isResting = resting.includes(conversationId);
      this.chats.set(conversationId, { workspaceId, accessedAt, isResting });
    }
  }

  toRecords() {
    const entries = [...this.chats];
    return {
      conversationWorkspaceMap: Object.fromEntries(
        entries.map(([id, { workspaceId }]) => [id, workspaceId]),
      ),
      conversationWorkspaceAccessedAt: Object.fromEntries(
        entries.flatMap(([id, { accessedAt }]) => (accessedAt ? [[id, accessedAt]] : [])),
      ),
      restingConversations: entries.flatMap(([id, { isResting }]) => (isResting ? [id] : [])),
    };
  }

  cleanUp(exists: (workspaceId: string) => boolean): void {
    const oldest = Date.now() - MAX_AGE_MS;
    for (const [id, entry] of this.chats) {
      const time = timeOf(entry);
      if (!exists(entry.workspaceId) || (time !== 0 && time < oldest)) this.chats.delete(id);
    }
    const excessCount = Math.max(0, this.chats.size - MAX_ENTRIES);
    const byAge = [...this.chats].sort(([, first], [, second]) => timeOf(first) - timeOf(second));
    for (const [id] of byAge.slice(0, excessCount)) this.chats.delete(id);
  }
}
