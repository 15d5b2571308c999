import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  type Conversation,
  isSubagentConversation,
} from '../../services/cloud/conversations/conversation';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { createSnapshotStore } from '../../services/snapshot-store';
import { formatChatCount, isOwnChat } from './archived-groups';

const REQUESTS_AT_A_TIME = 4;

export interface ArchivedChatsState {
  conversations: readonly Conversation[];
  projects: readonly Project[];
  /** "partial" means that only the first page of results has been loaded so far. */
  reading: 'begun' | 'partial' | 'complete' | 'failed';
  loadError: string | null;
  projectNamesError: string | null;
  restoreError: string | null;
  restoreNotice: string | null;
  /** The chats that are being unarchived. */
  restoringIds: ReadonlySet<string>;
}

const NONE: ReadonlySet<string> = new Set();

const isListed = (conversation: Conversation) =>
  conversation.status === 'archived' && !isSubagentConversation(conversation);

/** Manages the account's archived chats. They are loaded again whenever the user opens the section. */
export class ArchivedChats {
  private readonly state = createSnapshotStore<ArchivedChatsState>({
    conversations: [],
    projects: [],
    reading: 'begun',
    loadError: null,
    projectNamesError: null,
    restoreError: null,
    restoreNotice: null,
    restoringIds: NONE,
  });
  /**
   * Identifies the latest request, so that responses to earlier ones can be ignored. Null while the settings section is
   * closed.
   */
  private current: symbol | null = null;

  constructor(private readonly onRestored: () => void) {}

  getSnapshot = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  private change(change: Partial<ArchivedChatsState>): void {
    this.state.publish((state) => ({ ...state, ...change }));
  }

  /**
   * Loads the chats, and keeps the list up to date until the returned function is called. While chats are being
   * unarchived, keeps the current list instead of loading it again.
   */
  open = (): (() => void) => {
    if (this.getSnapshot().restoringIds.size === 0) void this.load();
    userRealtimeChannel.on('conversationUpdated', this.follow);
    return () => {
      userRealtimeChannel.off('conversationUpdated', this.follow);
      this.current = null;
    };
  };

  /**
   * Called when any chat has changed. If a chat was archived or unarchived outside of this section, loads the list
   * again.
   */
  private follow = async (event: UserChannelEvents['conversationUpdated'][0]): Promise<void> => {
    const { current } = this;
    const before = this.getSnapshot();
    if (before.restoringIds.has(event.conversationId)) return;
    const isShown = before.conversations.some(({ id }) => id === event.conversationId);
    const isArchived = event.isArchived ?? isShown;
    if (before.reading !== 'complete' || isArchived === isShown) return;
    const conversations = await cloudApi.listArchivedConversations().catch((error) => {
      console.warn('Failed to reload the archived chats:', error);
    });
    if (!conversations || this.current !== current) return;
    // The list has changed during the request, so the response may be outdated. Handles the event again, which sends
    // another request.
    if (this.getSnapshot() !== before) return this.follow(event);
    this.change({ conversations: conversations.filter(isListed) });
  };

  load = async (): Promise<void> => {
    const reading = Symbol();
    this.current = reading;
    this.change({ reading: 'begun', loadError: null, restoreError: null, restoreNotice: null });
    void this.loadProjectNames();
    try {
      const conversations = await cloudApi.listArchivedConversations((progress) => {
        if (this.current !== reading || progress.loaded >= progress.total) return;
        this.change({
          conversations: progress.conversations.filter(isListed),
          reading: 'partial',
        });
      });
      if (this.current !== reading) return;
      this.change({ conversations: conversations.filter(isListed), reading: 'complete' });
    } catch (error) {
      if (this.current !== reading) return;
      const loadError = getFailureMessage(error, 'Could not load archived chats.');
      this.change({ reading: 'failed', loadError });
    }
  };

  loadProjectNames = async (): Promise<void> => {
    const reading = this.current;
    this.change({ projectNamesError: null });
    try {
      const projects = await cloudApi.listProjects();
      if (this.current === reading) this.change({ projects });
    } catch (error) {
      if (this.current !== reading) return;
      this.change({ projectNamesError: getFailureMessage(error, 'Could not load project names.') });
    }
  };

  /** Unarchives those of the given chats that the user hosts, because only a chat's host may do that. */
  restoreArchivedChats = async (chats: readonly Conversation[]): Promise<void> => {
    const { reading, restoringIds } = this.getSnapshot();
    const ownChats = chats.filter(isOwnChat);
    if (ownChats.length === 0 || reading !== 'complete' || restoringIds.size > 0) return;
    this.change({
      restoringIds: new Set(ownChats.map(({ id }) => id)),
      restoreError: null,
      restoreNotice: null,
    });

    const restored = new Set<string>();
    await mapWithConcurrency(REQUESTS_AT_A_TIME, ownChats, async ({ id }) => {
      try {
        await cloudApi.updateConversation(id, { status: 'active' });
        restored.add(id);
      } catch (error) {
        console.warn('A chat could not be unarchived:', error);
      }
    });

    if (restored.size > 0) this.onRestored();
    const failures = ownChats.length - restored.size;
    this.change({
      conversations: this.getSnapshot().conversations.filter(({ id }) => !restored.has(id)),
      restoringIds: NONE,
      restoreNotice: restored.size > 0 ? `${formatChatCount(restored.size)} unarchived.` : null,
      restoreError:
        failures > 0
          ? `${formatChatCount(failures)} could not be unarchived. Please try again.`
          : null,
    });
  };
}
