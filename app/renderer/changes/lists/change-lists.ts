/*
 * Keeps the last known uncommitted and committed changes of each checkout in an observable
 * snapshot. A refresh reads one part through the checkout's source, turns the response into a
 * change set and publishes it only if it differs from what is shown. Failures don't reject but are
 * stored as an error beside the previous changes. Numbered readings keep a slow, older response
 * from replacing a newer one.
 */
import { getErrorMessage } from '../../../../base/common/message-of';
import type { GitDiffMode } from '../../../features/project-source/contract/diffs';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ChangeSource } from '../source/change-source';
import {
  type CommittedChangeSet,
  createCommittedChangeSet,
  createLocalChangeSet,
  type LocalChangeSet,
} from './change-sets';
import { timeChangesLoad } from './changes-performance';

/**
 * The last known changes. `error` is set if the latest attempt to read them has failed. Until the first attempt has
 * finished, both are missing.
 */
export interface ListedChanges<Changes> {
  changes?: Changes;
  error?: string;
  /** Whether the folder no longer exists. */
  isGone?: boolean;
}

export interface CheckoutChanges {
  uncommitted: ListedChanges<LocalChangeSet>;
  committed: ListedChanges<CommittedChangeSet>;
}

/** A checkout and its current branch. The branch is needed because the list of committed changes depends on it. */
export interface ListedCheckout {
  source: ChangeSource;
  branch: string | null;
}

/**
 * A source key `local:/p` on `main` gives `local:/p:main`. Without a branch, the key ends in a
 * colon.
 */
export const checkoutKey = ({ source, branch }: ListedCheckout): string =>
  `${source.key}:${branch ?? ''}`;

type AllChanges = {
  readonly [Part in keyof CheckoutChanges]: ReadonlyMap<string, CheckoutChanges[Part]>;
};

/** The error codes with which this computer and others report a missing folder. */
const GONE = ['WORKTREE_MISSING', 'INVALID_PATH'];

class UnreadableList extends Error {
  readonly isGone: boolean;

  constructor({ error, code = '' }: { error: string; code?: string }) {
    super(error);
    this.isGone = GONE.includes(code);
  }
}

async function readList({ source }: ListedCheckout, mode: GitDiffMode, isKnown: boolean) {
  const response = await timeChangesLoad(
    {
      scenario: isKnown ? 'repeat-open' : 'cold-open',
      phase: source.isRemote ? 'host' : 'git',
      source: `${source.key}:${mode}`,
    },
    () => source.readList(mode),
  );
  if (!response.success) throw new UnreadableList(response);
  return response;
}

interface ListedPart<Changes> {
  /**
   * The key under which the part is stored. Uncommitted changes leave out the branch, so they are
   * still found after a switch to another branch.
   */
  keyOf(checkout: ListedCheckout): string;
  read(checkout: ListedCheckout, isKnown: boolean): Promise<Changes>;
  failure: string;
}

const PARTS: {
  [Part in keyof CheckoutChanges]: ListedPart<NonNullable<CheckoutChanges[Part]['changes']>>;
} = {
  uncommitted: {
    keyOf: ({ source }) => source.key,
    async read(checkout, isKnown) {
      const unstaged = await readList(checkout, 'unstaged', isKnown);
      // A response for `unstaged` may already contain the staged list, which saves a second
      // request.
      const staged = unstaged.staged ?? (await readList(checkout, 'staged', isKnown));
      return createLocalChangeSet(staged, unstaged);
    },
    failure: 'Could not read local changes.',
  },
  committed: {
    keyOf: checkoutKey,
    read: async (checkout, isKnown) =>
      createCommittedChangeSet(await readList(checkout, 'committed', isKnown)),
    failure: 'Could not read committed changes.',
  },
};

export function createChangeListStore() {
  const store = createSnapshotStore<AllChanges>({ uncommitted: new Map(), committed: new Map() });
  let lastReading = 0;
  // The number of the latest reading that was accepted, by part and key.
  const shownReadings = new Map<string, number>();

  function find(checkout: ListedCheckout): CheckoutChanges {
    const { uncommitted, committed } = store.getSnapshot();
    return {
      uncommitted: uncommitted.get(PARTS.uncommitted.keyOf(checkout)) ?? {},
      committed: committed.get(PARTS.committed.keyOf(checkout)) ?? {},
    };
  }

  async function refresh<Part extends keyof CheckoutChanges>(
    checkout: ListedCheckout,
    part: Part,
    otherPart?: Promise<void>,
  ): Promise<void> {
    const { keyOf, read, failure } = PARTS[part];
    const key = keyOf(checkout);
    // Numbers follow the order in which readings start, not the order in which they finish.
    const readingNumber = ++lastReading;
    const knownChanges = find(checkout)[part].changes;
    // Both outcomes become a list entry. On failure, the changes are looked up again instead of
    // taken from `knownChanges`, because another refresh may have published newer ones in the
    // meantime.
    const newList = await read(checkout, knownChanges !== undefined).then(
      (changes) => ({ changes }),
      (error) => ({
        error: getErrorMessage(error) || failure,
        ...(error instanceof UnreadableList && error.isGone && { isGone: true }),
        changes: find(checkout)[part].changes,
      }),
    );
    // Waits only if there is an older list to keep on screen. On the first load, the uncommitted
    // changes appear as soon as they are read.
    if (knownChanges) await otherPart;
    const readingKey = `${part} ${key}`;
    // If readings 4 and 5 overlap and 5 finishes first, 4 finds 5 here and is dropped, even if it
    // failed.
    if ((shownReadings.get(readingKey) ?? 0) > readingNumber) return;
    shownReadings.set(readingKey, readingNumber);
    const shownList = find(checkout)[part];
    // Compares by content, because each reading creates new objects. JSON leaves out undefined
    // properties, so a missing `changes` equals an undefined one.
    if (JSON.stringify(shownList) === JSON.stringify(newList)) return;
    // Copies the map instead of changing it, so earlier snapshots stay as they were.
    store.publish((all) => ({
      ...all,
      [part]: new Map(all[part]).set(key, newList as CheckoutChanges[Part]),
    }));
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    find,
    refreshUncommitted: (checkout: ListedCheckout) => refresh(checkout, 'uncommitted'),
    async refreshAll(checkout: ListedCheckout): Promise<void> {
      // Not awaited yet, so that both parts are read at the same time.
      const committed = refresh(checkout, 'committed');
      // Updates the list of uncommitted changes only after the list of committed ones. Otherwise, files that were just
      // committed would be in neither list for a moment.
      await refresh(checkout, 'uncommitted', committed);
      await committed;
    },
  };
}

export const changeLists = createChangeListStore();
