/*
 * Keeps one checkout's action view in a snapshot store, fed by the source's subscription or, where
 * the source offers none, by a single patient read when following begins. Snapshots from either
 * way pass through `take`, which also hands on a conversation that came along; a failed read
 * becomes a default view that carries the reason. `begin` has to run before `refresh`, which
 * otherwise answers null without reading. Abort signals decide whether a late result may still be
 * published.
 */
import { messageOf } from '../../../../base/common/message-of';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import { withChanges } from '../../conversation/actor/with-changes';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isTransientCode } from '../../services/cloud/host-operations/run-host-operation';
import { wait } from '../../services/cloud/wait';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ActionViewAnswer, ActionViewNews, ChangeSource } from '../source/change-source';
import { defaultGitActionView } from './default-git-action-view';

const REMOTE_RETRY_DELAYS_MS: readonly number[] = [750, 1500, 3000];

interface HeldView {
  /** Null until the first one is there. */
  view: GitActionView | null;
  isReading: boolean;
}

/**
 * A missing `retryable` doesn't prevent another try; only an explicit false does, and the code
 * must be transient as well.
 */
const isWorthRetrying = ({ success, code, retryable }: ActionViewAnswer): boolean =>
  !success && retryable !== false && isTransientCode(code);

/** Holds what can be done with one checkout, and keeps it current while it is followed. */
export function createActionViewOwner(
  source: ChangeSource,
  onConversation: (conversation: Conversation) => void,
  retryDelaysMs = REMOTE_RETRY_DELAYS_MS,
) {
  const store = createSnapshotStore<HeldView>({ view: null, isReading: true });
  let asked: AbortController | undefined;
  let isFollowed = false;

  const hold = (change: Partial<HeldView>) => store.publish((held) => withChanges(held, change));
  const fail = (reason: string, code?: string) =>
    hold({ view: defaultGitActionView(code, reason) });

  function take({ snapshot, conversation }: ActionViewNews): void {
    const { view: shown } = store.getSnapshot();
    // The defaults come first, so a field that the snapshot lacks becomes disabled or null instead
    // of keeping its value from the view shown before.
    const view = { ...defaultGitActionView(), ...snapshot };
    // While the files are looked at, what was seen before says more.
    const isProgress = view.isReadingPublishState && shown?.publishState;
    const { freshness } = view;
    hold({
      view: isProgress
        ? { ...shown, freshness, isRefreshing: true, isReadingPublishState: true }
        : view,
    });
    if (conversation) onConversation(conversation);
  }

  async function readPatiently(signal: AbortSignal): Promise<ActionViewAnswer> {
    // With the default delays, a remote checkout is read up to four times: three reads followed by
    // waits of 750, 1500 and 3000 ms, then a last one whose answer counts even if it failed.
    const delays = source.isRemote ? retryDelaysMs : [];
    for (const delay of delays) {
      const answer = await source.readActionView();
      signal.throwIfAborted();
      if (!isWorthRetrying(answer)) return answer;
      await wait(delay, signal);
    }
    return source.readActionView();
  }

  /** Nothing that comes after the signal counts. */
  async function read(signal: AbortSignal): Promise<void> {
    hold({ isReading: true });
    try {
      const answer = await readPatiently(signal);
      if (signal.aborted) return;
      if (answer.snapshot) take(answer);
      else {
        fail(answer.error ?? '', answer.code);
        if (answer.conversation) onConversation(answer.conversation);
      }
    } catch (error) {
      if (!signal.aborted) fail(messageOf(error));
    }
    // An aborted read leaves the flag alone, because a newer `refresh` may already have set it to
    // true for its own read.
    if (!signal.aborted) hold({ isReading: false });
  }

  function follow(follower: NonNullable<ChangeSource['followActionView']>, signal: AbortSignal) {
    hold({ isReading: true });
    follower((news) => {
      if (signal.aborted) return;
      take(news);
      hold({ isReading: false });
    }).then(
      (unsubscribe) => {
        // If following ended before the subscription was ready, the abort event has already fired
        // and a listener would not run, so it unsubscribes directly.
        if (signal.aborted) unsubscribe();
        else signal.addEventListener('abort', unsubscribe, { once: true });
      },
      () => {
        if (signal.aborted) return;
        // A view that has already arrived outlives the failure; only an empty store gets the
        // failed view.
        if (!store.getSnapshot().view) fail('Git action view subscription failed.');
        hold({ isReading: false });
      },
    );
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,

    /** Answers what ends it. */
    begin(): () => void {
      const following = new AbortController();
      isFollowed = true;
      if (source.followActionView) follow(source.followActionView, following.signal);
      else void read(following.signal);
      return () => {
        isFollowed = false;
        following.abort();
        asked?.abort();
      };
    },

    /** Looks anew, and answers what is known of the checkout then; null when it can't be read. */
    async refresh(): Promise<GitActionView['git']> {
      // Replaces an earlier refresh that is still reading; its caller then gets null.
      asked?.abort();
      if (!isFollowed) return null;
      asked = new AbortController();
      const { signal } = asked;
      await read(signal);
      return signal.aborted ? null : (store.getSnapshot().view?.git ?? null);
    },
  };
}

export type ActionViewOwner = ReturnType<typeof createActionViewOwner>;
