import { createThrottle } from '../../../../base/common/throttle';
import { cloudApi } from '../../services/cloud/cloud-api';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { createSnapshotStore } from '../../services/snapshot-store';

export type BusyMap = Readonly<Record<string, boolean>>;

const RECONCILE_MS = 4000;
/** The minimum time between two updates of the store, even if many events arrive at once. */
const MIN_UPDATE_INTERVAL_MS = 50;

/** The state of chats that are missing from the service's response. */
const NOT_RUNNING = { running: false, actorRevision: 0 };

interface Activity {
  running: boolean;
  /** Whether the agent is waiting until someone answers its permission request. */
  awaitsAnswer?: boolean;
  /** The revision of the chat that this information belongs to. Reports about earlier revisions are ignored. */
  revision: number;
}

/** Tracks which of the loaded chats are running. Calls `onChatEnded` when one of them is no longer running. */
export function createRunningChatsTracker(getLoadedIds: () => string[], onChatEnded: () => void) {
  const store = createSnapshotStore<BusyMap>({});
  const awaiting = createSnapshotStore<BusyMap>({});
  let activities = new Map<string, Activity>();
  let isReconciling = false;

  const publishFlags = (target: typeof store, hasFlag: (activity: Activity) => boolean) =>
    target.publish((current) => {
      const next = Object.fromEntries(
        [...activities].map(([id, activity]) => [id, hasFlag(activity)]),
      );
      const isSame =
        Object.keys(current).length === activities.size &&
        Object.entries(next).every(([id, flag]) => current[id] === flag);
      return isSame ? current : next;
    });
  const updates = createThrottle(MIN_UPDATE_INTERVAL_MS, () => {
    publishFlags(store, ({ running }) => running);
    publishFlags(awaiting, ({ running, awaitsAnswer }) => running && awaitsAnswer === true);
  });

  async function reconcile(): Promise<void> {
    if (isReconciling) return;
    const ids = getLoadedIds();
    isReconciling = true;
    try {
      const statuses = ids.length > 0 ? await cloudApi.getActorStatuses(ids) : {};
      const previousActivities = activities;
      activities = new Map();
      for (const id of ids) {
        const { actorRevision, ...activity } = statuses[id] ?? NOT_RUNNING;
        const previous = previousActivities.get(id);
        const isOutdated = previous !== undefined && actorRevision < previous.revision;
        activities.set(id, isOutdated ? previous : { ...activity, revision: actorRevision });
      }
      updates.ask();
      const hasChatEnded = [...previousActivities].some(
        ([id, { running }]) => running && activities.get(id)?.running === false,
      );
      if (hasChatEnded) onChatEnded();
    } catch (error) {
      console.error('Failed to reconcile conversation activity:', error);
    } finally {
      isReconciling = false;
    }
  }

  function activityChanged({
    conversationId,
    running,
    actorRevision,
  }: {
    conversationId: string;
    running: boolean;
    actorRevision: number;
  }): void {
    if (actorRevision < (activities.get(conversationId)?.revision ?? -1)) return;
    activities.set(conversationId, { running, revision: actorRevision });
    updates.ask();
    if (!running) onChatEnded();
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    /**
     * For each chat, whether its agent is waiting for an answer to a permission request. The agent may run on another
     * computer.
     */
    awaiting,

    /** Must be called when the listed chats have changed. If there are new ones, requests which of them are running. */
    listed(conversations: readonly { id: string }[]): void {
      if (conversations.some(({ id }) => !activities.has(id))) void reconcile();
    },

    /** Updates whether the open chat is running. The chat's page knows this before the sidebar does. */
    setRunning(id: string, running: boolean): void {
      activities.set(id, { revision: activities.get(id)?.revision ?? -1, running });
      updates.ask();
    },

    follow(): () => void {
      const timer = setInterval(() => void reconcile(), RECONCILE_MS);
      const reconcileRequired = () => void reconcile();
      userRealtimeChannel.on('conversationActivityChanged', activityChanged);
      userRealtimeChannel.on('reconcileRequired', reconcileRequired);
      return () => {
        clearInterval(timer);
        updates.stop();
        userRealtimeChannel.off('conversationActivityChanged', activityChanged);
        userRealtimeChannel.off('reconcileRequired', reconcileRequired);
      };
    },
  };
}
