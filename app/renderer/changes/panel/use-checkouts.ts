/*
 * Joins the chat's checkouts with the changes read from each of them. A memo lists the checkouts
 * and creates a source for each, `useChangeLists` supplies the changes for that list, and the
 * results are paired with the checkouts by index. The head commits of merged pull requests are
 * passed along, so that merged commits don't show up as committed changes.
 */
import { useMemo } from 'react';
import type { GitActionView } from '../../../features/project-source/contract/git-actions';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { usePlatform } from '../../services/platform/platform-provider';
import { useChangeLists } from '../lists/use-change-lists';
import { type ChangeSource, createChangeSource } from '../source/change-source';
import {
  type CheckoutState,
  createCheckoutState,
  getMergedPullRequestHeads,
  listChatCheckouts,
} from './checkout-states';

/** One of the chat's checkouts, with the known state of its changes. */
interface ShownCheckout {
  source: ChangeSource;
  state: CheckoutState;
}

/** Returns the chat's checkouts with the known state of their changes. */
export function useCheckouts(
  props: Pick<
    RightRailBodyProps,
    'projectPath' | 'remoteConversationId' | 'conversation' | 'isPanelActive'
  >,
  view: GitActionView,
): ShownCheckout[] {
  const { conversation, projectPath, remoteConversationId, isPanelActive } = props;
  const platform = usePlatform();
  const branch = view.git?.branch ?? null;
  const checkouts = useMemo(
    () =>
      listChatCheckouts({ conversation, projectPath, branch }).flatMap((checkout) => {
        const workspacePath = checkout.id === 'local' ? null : checkout.path;
        const checkoutPlace = { projectPath: checkout.path, remoteConversationId, workspacePath };
        const source = createChangeSource(platform, checkoutPlace);
        // Checkouts without a source are dropped before their changes are requested, so the
        // indexes of both lists still match below.
        return source ? { checkout, source, branch: checkout.branch } : [];
      }),
    [platform, conversation, projectPath, remoteConversationId, branch],
  );
  const { publishState } = view;
  const changes = useChangeLists(checkouts, { isActive: isPanelActive, publishState });
  const mergedCommits = getMergedPullRequestHeads(conversation);
  // Without an entry in `changes`, the empty objects contain neither changes nor an error, which
  // `createCheckoutState` turns into the status "loading".
  return checkouts.map(({ checkout, source }, index) => ({
    source,
    state: createCheckoutState(
      checkout,
      changes[index] ?? { uncommitted: {}, committed: {} },
      mergedCommits,
    ),
  }));
}
