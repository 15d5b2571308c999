/*
 * Merges three sources into one map of activity per chat: polled statuses, realtime events and
 * what the open chat reports itself. Revisions decide which of the service's records wins, so a
 * late answer can't undo a newer event. Changes go into `known` at once, but subscribers see them
 * only when the throttle draws the two stores from it. Nothing is polled until `follow` is called,
 * and the function it returns ends the polling, the drawing and the event handling.
 */
import { createThrottle } from '../../../../base/common/throttle';
import { cloudApi } from '../../services/cloud/cloud-api';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { createSnapshotStore } from '../../services/snapshot-store';

export type BusyMap = Readonly<Record<string, boolean>>;

const RECONCILE_MS = 4000;
/** However much is told at once, it is drawn in steps that far apart. */
const STEP_MS = 50;

interface Activity {
  running: boolean;
  /** Somebody has to allow its next step. */
  awaitsAnswer?: boolean;
  /** Of the service's record that said so. */
  revision: number;
}

/** Follows which of the loaded chats are running, and tells when one has ended. */
export function createActivityMap(loadedIds: () => string[], onEnded: () => void) {
  const store = createSnapshotStore<BusyMap>({});
  const awaiting = createSnapshotStore<BusyMap>({});
  let known = new Map<string, Activity>();
  let isReconciling = false;

  const draw = (shown: typeof store, holds: (activity: Activity) => boolean) =>
    shown.publish((drawn) => {
      // Every known chat gets an entry, including those with false. If size and values match what
      // was drawn, the old object is returned, so its identity only changes with its content.
      const next = Object.fromEntries([...known].map(([id, activity]) => [id, holds(activity)]));
      const isSame =
        Object.keys(drawn).length === known.size &&
        Object.entries(next).every(([id, holdsNow]) => drawn[id] === holdsNow);
      return isSame ? drawn : next;
    });
  const drawing = createThrottle(STEP_MS, () => {
    draw(store, ({ running }) => running);
    draw(awaiting, ({ running, awaitsAnswer }) => running && awaitsAnswer === true);
  });

  async function reconcile(): Promise<void> {
    // A call during a run is dropped, not queued; the timer asks again later.
    if (isReconciling) return;
    const ids = loadedIds();
    isReconciling = true;
    try {
      const statuses = ids.length > 0 ? await cloudApi.getActorStatuses(ids) : {};
      // Read after the request, so that events that arrived in the meantime are compared as well.
      const before = known;
      // Built from the requested IDs only, which drops chats that are no longer loaded.
      known = new Map(
        ids.map((id) => {
          // A chat that is missing from the answer counts as stopped at revision 0, so a held
          // record with a higher revision stays.
          const { actorRevision, ...activity } = statuses[id] ?? {
            running: false,
            actorRevision: 0,
          };
          const held = before.get(id);
          // If revision 7 is held, an answer with 6 is ignored, while another 7 replaces it.
          const isOld = held !== undefined && actorRevision < held.revision;
          return [id, isOld ? held : { ...activity, revision: actorRevision }];
        }),
      );
      drawing.ask();
      // A chat that ran before but has left the list gives undefined here, so it doesn't count as
      // ended.
      if ([...before].some(([id, { running }]) => running && known.get(id)?.running === false)) {
        onEnded();
      }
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
    // Unknown chats compare with -1, so even an event with revision 0 is accepted.
    if (actorRevision < (known.get(conversationId)?.revision ?? -1)) return;
    known.set(conversationId, { running, revision: actorRevision });
    drawing.ask();
    if (!running) onEnded();
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    /** Those of them that wait for somebody's permission, on whichever computer. */
    awaiting,

    /** Chats that were not on the list before are asked about at once. */
    listed(conversations: readonly { id: string }[]): void {
      if (conversations.some(({ id }) => !known.has(id))) void reconcile();
    },

    /** The open chat's own page knows first. */
    setRunning(id: string, running: boolean): void {
      // Keeps the revision, because this isn't a record of the service. The service's next record
      // can therefore replace it even if its revision is the same.
      known.set(id, { revision: known.get(id)?.revision ?? -1, running });
      drawing.ask();
    },

    follow(): () => void {
      const timer = setInterval(() => void reconcile(), RECONCILE_MS);
      const reconcileRequired = () => void reconcile();
      userRealtimeChannel.on('conversationActivityChanged', activityChanged);
      userRealtimeChannel.on('reconcileRequired', reconcileRequired);
      return () => {
        clearInterval(timer);
        drawing.stop();
        userRealtimeChannel.off('conversationActivityChanged', activityChanged);
        userRealtimeChannel.off('reconcileRequired', reconcileRequired);
      };
    },
  };
}
