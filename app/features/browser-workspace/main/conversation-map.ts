import { DRAFT_CHAT } from '../contract/browser-workspace';

const MOST_ENTRIES = 500;
const MOST_AGE_MS = 720 * 60 * 60 * 1000;

interface Entry {
  workspaceId: string;
  /** Missing when a saved list doesn't tell: such a chat never grows old, but goes first when there are too many. */
  accessedAt?: string;
  /** It is archived: until somebody opens it again, it needs nothing that runs. */
  isResting?: boolean;
}

const timeOf = ({ accessedAt }: Entry): number => Date.parse(accessedAt ?? '') || 0;

/** Which workspace each chat's browser shows, for those that used it lately. */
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

  /** The chats that may need the workspace's dev server. A new one begins without any. */
  whoNeeds = (workspaceId: string): string[] =>
    this.chatsOf(workspaceId).filter((id) => !id.startsWith(DRAFT_CHAT) && !this.isResting(id));

  isNeeded = (workspaceId: string): boolean => this.whoNeeds(workspaceId).length > 0;

  isResting = (conversationId: string): boolean =>
    this.chats.get(conversationId)?.isResting === true;

  rest(conversationId: string): void {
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
    const oldest = Date.now() - MOST_AGE_MS;
    for (const [id, entry] of this.chats) {
      const time = timeOf(entry);
      if (!exists(entry.workspaceId) || (time !== 0 && time < oldest)) this.chats.delete(id);
    }
    const surplus = Math.max(0, this.chats.size - MOST_ENTRIES);
    const byAge = [...this.chats].sort(([, one], [, other]) => timeOf(one) - timeOf(other));
    for (const [id] of byAge.slice(0, surplus)) this.chats.delete(id);
  }
}
