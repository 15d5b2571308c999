/*
 * Tells the user whether a pull request can be merged and starts a squash merge after a
 * confirmation. The state reported for the pull request is first turned into a title, a text, a
 * tone and an icon. The tone then styles the box and, together with the caller's merge control,
 * decides whether the merge button appears. The merge itself runs in the caller, which reports its
 * progress back through that control. Local state only remembers whether the confirmation dialog
 * is open.
 */
import { CircleAlert, CircleCheck, GitMerge } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, ConfirmDialog, Icon, type IconGlyph } from '../../../kit';
import type { PullRequestDetails } from '../use-pull-request';

/** The state of the merge, and the function that starts it. */
export interface PullRequestMergeControl {
  /**
   * Whether the caller can offer a merge at all. It isn't sufficient by itself, as the box also
   * looks at the state of the pull request.
   */
  available: boolean;
  running: boolean;
  /** Whether another action is running, such as a commit. */
  disabled: boolean;
  /**
   * Returns nothing, so the box learns about the progress only from `running` and about the result
   * only from new `details`.
   */
  run(): void;
}

interface MergeStatus {
  title: string;
  text: string;
  /**
   * Part of the CSS class of the box. Only "ready" lets a merge start.
   */
  tone: 'merged' | 'blocked' | 'ready';
  icon: IconGlyph;
}

/** What the user has to do on GitHub before the merge, by the value of `mergeableState`. */
const REQUIRED_FIRST: Partial<Record<string, Pick<MergeStatus, 'title' | 'text'>>> = {
  draft: {
    title: 'This pull request is a draft',
    text: 'Mark the pull request as ready for review on GitHub first.',
  },
  behind: {
    title: 'This branch is behind the base branch',
    text: 'Merge the latest changes from the base branch first.',
  },
  blocked: {
    title: 'GitHub does not allow this merge yet',
    text: 'Required checks or a review are missing.',
  },
};

/**
 * The first matching case wins, so the order matters. A merged or closed pull request is reported
 * as such whatever the other fields say, and a draft with conflicts is reported as having
 * conflicts.
 */
function describeMergeStatus(
  {
    state,
    mergeable,
    mergeableState,
  }: Pick<PullRequestDetails, 'state' | 'mergeable' | 'mergeableState'>,
  base: string,
): MergeStatus {
  if (state === 'Merged') {
    return {
      title: 'Pull request successfully merged',
      text: `The changes are now part of ${base}.`,
      tone: 'merged',
      icon: GitMerge,
    };
  }
  if (state === 'Closed') {
    return {
      title: 'Pull request closed without merging',
      text: 'Reopen the pull request before attempting to merge it.',
      tone: 'blocked',
      icon: CircleAlert,
    };
  }
  // Only an explicit false counts as a conflict. Any other value, such as null, continues to the
  // check of `mergeableState`.
  if (mergeable === false) {
    return {
      title: 'This branch has conflicts that must be resolved',
      text: `Resolve conflicts with ${base} before merging.`,
      tone: 'blocked',
      icon: CircleAlert,
    };
  }
  // For example, "behind" finds the text about merging the base branch first and gets the tone
  // "blocked". A missing or unlisted value finds no entry and falls through to the "ready" result
  // below.
  const required = REQUIRED_FIRST[mergeableState ?? ''];
  if (required) return { ...required, tone: 'blocked', icon: CircleAlert };
  return {
    title: 'This branch has no conflicts with the base branch',
    text: `You can squash and merge these changes into ${base}.`,
    tone: 'ready',
    icon: CircleCheck,
  };
}

interface MergeBoxProps {
  number: number;
  details: PullRequestDetails;
  /** Buttons for steps that are necessary before the merge, such as committing changes. */
  actions?: ReactNode;
  /**
   * Changes the button in two separate ways: `running` changes its label and keeps it visible even
   * if the tone is no longer "ready", while `disabled` blocks clicks.
   */
  merge: PullRequestMergeControl;
}

/** Shows whether the pull request can be merged, and a button that merges it after a confirmation. */
export function PullRequestMergeBox({ number, details, actions, merge }: MergeBoxProps) {
  const [isAsking, setIsAsking] = useState(false);
  // Worded so that it fits into every sentence that otherwise names the branch, such as "Merge
  // into the target branch as a single commit."
  const base = details.baseBranch ?? 'the target branch';
  const { title, text, tone, icon } = describeMergeStatus(details, base);
  // Also checks `tone`, because GitHub may block the merge even if `merge.available` is true.
  const offersMerge = merge.available && (tone === 'ready' || merge.running);
  return (
    <section className={`merge-box merge-box--${tone}`} aria-label="Merge">
      <Icon icon={icon} size={16} />
      <h3 className="merge-box__title">{title}</h3>
      <p className="merge-box__text">{text}</p>
      {actions && <footer className="merge-box__actions">{actions}</footer>}
      {offersMerge && (
        <footer className="merge-box__actions">
          <Button
            size="sm"
            className="merge-box__merge"
            disabled={merge.disabled}
            onClick={() => setIsAsking(true)}
          >
            <Icon icon={GitMerge} size={14} />
            {merge.running ? 'Merging…' : 'Squash and merge'}
          </Button>
          <small>The existing branch and repository checks still apply.</small>
        </footer>
      )}
      {details.state === 'Open' && !offersMerge && !actions && (
        <footer className="merge-box__actions">
          <small>
            Merge is unavailable for the selected checkout. Check the branch, uncommitted changes,
            permissions, and conflicts.
          </small>
        </footer>
      )}
      <ConfirmDialog
        open={isAsking}
        intent="primary"
        title={`Squash and merge #${number}?`}
        description={`Merge into ${base} as a single commit.`}
        confirmLabel="Confirm squash and merge"
        onCancel={() => setIsAsking(false)}
        onConfirm={() => {
          // Closes the dialog at once instead of waiting for the merge. From then on, the label of
          // the button shows the progress.
          setIsAsking(false);
          merge.run();
        }}
      />
    </section>
  );
}
