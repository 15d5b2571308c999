/*
 * Renders the top of a pull request: its state, number, GitHub link and title, and a sentence
 * about who merges what into which branch. The number and the state are required, while the title
 * and the details may arrive later, so the header can already appear while those are loading.
 * Until then, a skeleton stands in for the title and the sentence about the branches is left out.
 */
import { ExternalLink } from 'lucide-react';
import { PersonAvatar } from '../../../identity/person-avatar';
import { Icon, ShortcutTooltip, Skeleton } from '../../../kit';
import type { PullRequestState } from '../linked-pull-requests';
import type { PullRequestDetails } from '../use-pull-request';
import { getPullRequestStateClass, pullRequestStateIcon } from './pull-request-state-icon';

/**
 * The start of a sentence that `Branches` completes. For an open pull request by Ana, it reads
 * "Ana wants to merge into main from fix-login". The `Record` type makes the compiler demand an
 * entry for each state.
 */
const describeState: Record<PullRequestState, (author: string) => string> = {
  Open: (author) => `${author} wants to merge`,
  Merged: (author) => `${author}’s changes were merged`,
  Closed: (author) => `${author}’s changes were not merged`,
};

function Branches({ details }: { details: PullRequestDetails }) {
  // Either branch name may be missing, in which case general words take its place and the sentence
  // stays complete.
  const { author, authorEmail, avatarUrl, baseBranch, headBranch, state } = details;
  return (
    <p className="request-header__branches">
      <PersonAvatar name={author} seed={authorEmail} src={avatarUrl} size="sm" />
      {describeState[state](author)} into{' '}
      {baseBranch ? <code>{baseBranch}</code> : 'the target branch'} from{' '}
      {headBranch ? <code>{headBranch}</code> : 'the source branch'}
    </p>
  );
}

interface PullRequestHeaderProps {
  number: number;
  /** Null if the pull request isn't on GitHub. */
  githubUrl: string | null;
  /**
   * Separate from `details`, because the icon, the color and the label need it even while
   * `details` is null.
   */
  state: PullRequestState;
  /** Null until it is known. */
  title: string | null;
  /** Null until it is loaded. */
  details: PullRequestDetails | null;
}

export function PullRequestHeader(props: PullRequestHeaderProps) {
  const { number, githubUrl, state, title, details } = props;
  return (
    <header className="request-header">
      <div className={`request-header__state ${getPullRequestStateClass(state)}`}>
        <Icon icon={pullRequestStateIcon[state]} size={16} />
        <b>{state}</b>
        <span>#{number}</span>
        {githubUrl && (
          <ShortcutTooltip label="Open this pull request on GitHub" side="left">
            <a
              className="icon-button"
              href={githubUrl}
              target="_blank"
              rel="noopener noreferrer"
              aria-label="Open selected pull request on GitHub"
            >
              <Icon icon={ExternalLink} size={14} />
            </a>
          </ShortcutTooltip>
        )}
      </div>
      <h2 className="request__title">{title ?? <Skeleton className="awaited-words" />}</h2>
      {details && <Branches details={details} />}
    </header>
  );
}
