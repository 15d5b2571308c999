import { getErrorMessage } from '../../../../base/common/message-of';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { withChanges } from '../../conversation/actor/with-changes';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';
import { wait } from '../../services/cloud/wait';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ActionViewAnswer, ActionViewUpdate, ChangeSource } from '../source/change-source';
import { defaultGitActionView } from './default-git-action-view';

const REMOTE_RETRY_DELAYS_MS: readonly number[] = [750, 1500, 3000];

interface HeldView {
  /** Null until it has been determined for the first time which git actions are possible. */
  view: GitActionView | null;
  isReading: boolean;
}

const isWorthRetrying = ({ success, code, retryable }: ActionViewAnswer): boolean =>
  !success && retryable !== false && isTransientCode(code);

/** Creates a store that says which git actions are possible in a checkout. It is kept up to date while it is in use. */
export function createAvailableGitActionsStore(
  source: ChangeSource,
  onConversationChanged: (conversation: Conversation) => void,
  retryDelaysMs = REMOTE_RETRY_DELAYS_MS,
) {
  const store = createSnapshotStore<HeldView>({ view: null, isReading: true });
  let refreshing: AbortController | undefined;
  let isObserved = false;

  const update = (change: Partial<HeldView>) =>
    store.publish((current) => withChanges(current, change));
  const fail = (reason: string, code?: string) =>
    update({ view: defaultGitActionView(code, reason) });

  function applyNews({ snapshot, conversation }: ActionViewUpdate): void {
    const { view: shownView } = store.getSnapshot();
    const view = { ...defaultGitActionView(), ...snapshot };
    const keepsPreviousView = view.isReadingPublishState && shownView?.publishState;
    const { freshness } = view;
    update({
      view: keepsPreviousView
        ? { ...shownView, freshness, isRefreshing: true, isReadingPublishState: true }
        : view,
    });
    if (conversation) onConversationChanged(conversation);
  }

  async function readWithRetries(signal: AbortSignal): Promise<ActionViewAnswer> {
    const delays = source.isRemote ? retryDelaysMs : [];
    for (const delay of delays) {
      const response = await source.readActionView();
      signal.throwIfAborted();
      if (!isWorthRetrying(response)) return response;
      await wait(delay, signal);
    }
    return source.readActionView();
  }

  /** Reads which git actions are possible. Ignores the result if the signal has been aborted in the meantime. */
  async function read(signal: AbortSignal): Promise<void> {
    update({ isReading: true });
    try {
      const response = await readWithRetries(signal);
      if (signal.aborted) return;
      if (response.snapshot) applyNews(response);
      else {
        fail(response.error ?? '', response.code);
        if (response.conversation) onConversationChanged(response.conversation);
      }
    } catch (error) {
      if (!signal.aborted) fail(getErrorMessage(error));
    }
    if (!signal.aborted) update({ isReading: false });
  }

  function subscribeToSource(
    followActionView: NonNullable<ChangeSource['followActionView']>,
    signal: AbortSignal,
  ) {
    // While git's state can't be read, the subscription is renewed every few seconds. The last view stays valid.
    update({ isReading: store.getSnapshot().view === null });
    followActionView((news) => {
      if (signal.aborted) return;
      applyNews(news);
      update({ isReading: false });
    }).then(
      (unsubscribe) => {
        if (signal.aborted) unsubscribe();
        else signal.addEventListener('abort', unsubscribe, { once: true });
      },
      () => {
        if (signal.aborted) return;
        if (!store.getSnapshot().view) fail('Git action view subscription failed.');
        update({ isReading: false });
      },
    );
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,

    /** Starts to follow changes in the checkout. Returns a function that stops this. */
    begin(): () => void {
      const following = new AbortController();
      isObserved = true;
      if (source.followActionView) subscribeToSource(source.followActionView, following.signal);
      else void read(following.signal);
      return () => {
        isObserved = false;
        following.abort();
        refreshing?.abort();
      };
    },

    /**
     * Determines again which git actions are possible. Returns the checkout's git state, or null if it can't be read.
     */
    async refresh(): Promise<GitActionView['git']> {
      refreshing?.abort();
      if (!isObserved) return null;
      refreshing = new AbortController();
      const { signal } = refreshing;
      await read(signal);
      return signal.aborted ? null : (store.getSnapshot().view?.git ?? null);
    },
  };
}

export type AvailableGitActionsStore = ReturnType<typeof createAvailableGitActionsStore>;
