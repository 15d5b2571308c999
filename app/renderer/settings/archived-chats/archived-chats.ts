import { mapWithConcurrency } from '../../../../base/common/map-with-concurrency';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  type Conversation,
  isSubagentConversation,
} from '../../services/cloud/conversations/conversation';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { createSnapshotStore } from '../../services/snapshot-store';
import { chatCount, isOwnChat } from './archived-groups';

const REQUESTS_AT_A_TIME = 4;

export interface ArchivedChatsState {
  conversations: readonly Conversation[];
  projects: readonly Project[];
  /** "partial" once the first of several pages is there. */
  reading: 'begun' | 'partial' | 'complete' | 'failed';
  loadError: string | null;
  projectNamesError: string | null;
  restoreError: string | null;
  restoreNotice: string | null;
  /** Those that are being brought back. */
  restoringIds: ReadonlySet<string>;
}

const NONE: ReadonlySet<string> = new Set();

const isListed = (conversation: Conversation) =>
  conversation.status === 'archived' && !isSubagentConversation(conversation);

/** The archived chats of the account, as the service tells them whenever the user comes to see. */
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
  /** The reading whose answers still count. */
  private current: symbol | null = null;

  /** `onRestored` hears that chats are back, also after the user has left. */
  constructor(private readonly onRestored: () => void) {}

  getSnapshot = () => this.state.getSnapshot();
  subscribe = (listener: () => void) => this.state.subscribe(listener);

  private change(change: Partial<ArchivedChatsState>): void {
    this.state.publish((state) => ({ ...state, ...change }));
  }

  /** Reads everything anew, unless chats are just being brought back. Answers how to leave it. */
  open = (): (() => void) => {
    if (this.getSnapshot().restoringIds.size === 0) void this.load();
    userRealtimeChannel.on('conversationUpdated', this.follow);
    return () => {
      userRealtimeChannel.off('conversationUpdated', this.follow);
      this.current = null;
    };
  };

  /** A chat is archived only once that can't be taken back any more: the user may be here by then. */
  private follow = async (event: UserChannelEvents['conversationUpdated'][0]): Promise<void> => {
    const { current } = this;
    const before = this.getSnapshot();
    // Whoever brings it back here sees to the list.
    if (before.restoringIds.has(event.conversationId)) return;
    const isShown = before.conversations.some(({ id }) => id === event.conversationId);
    if (before.reading !== 'complete' || (event.isArchived ?? isShown) === isShown) return;
    const conversations = await cloudApi.listArchivedConversations().catch((error) => {
      console.warn('The archived chats could not be read again:', error);
    });
    if (!conversations || this.current !== current) return;
    // Others came or went meanwhile.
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
      const loadError = failureText(error, 'Could not load archived chats.');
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
      this.change({ projectNamesError: failureText(error, 'Could not load project names.') });
    }
  };

  /** Chats of other hosts stay: only those may bring them back. */
  restoreArchivedChats = async (chats: readonly Conversation[]): Promise<void> => {
    const { reading, restoringIds } = this.getSnapshot();
    const own = chats.filter(isOwnChat);
    if (own.length === 0 || reading !== 'complete' || restoringIds.size > 0) return;
    this.change({
      restoringIds: new Set(own.map(({ id }) => id)),
      restoreError: null,
      restoreNotice: null,
    });

    const restored = new Set<string>();
    await mapWithConcurrency(REQUESTS_AT_A_TIME, own, async ({ id }) => {
      try {
        await cloudApi.updateConversation(id, { status: 'active' });
        restored.add(id);
      } catch (error) {
        console.warn('A chat could not be unarchived:', error);
      }
    });

    if (restored.size > 0) this.onRestored();
    const failures = own.length - restored.size;
    this.change({
      conversations: this.getSnapshot().conversations.filter(({ id }) => !restored.has(id)),
      restoringIds: NONE,
      restoreNotice: restored.size > 0 ? `${chatCount(restored.size)} unarchived.` : null,
      restoreError:
        failures > 0 ? `${chatCount(failures)} could not be unarchived. Please try again.` : null,
    });
  };
}
