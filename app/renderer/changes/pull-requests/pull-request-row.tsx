/*
 * Renders a pull request as a button that selects it, with a separate link to GitHub beside it
 * where there is one. The state is parsed once, and the result picks both the row's CSS class and
 * its icon. While the title is awaited, placeholders replace the title and the whole line with
 * author, branch and age. The link is a sibling of the button, because HTML doesn't allow a link
 * inside a button, and a click on a nested link would also bubble up to `onSelect`.
 */
import { PersonAvatar } from '../../identity/person-avatar';
import { GitHubLogo, Icon, ShortcutTooltip, Skeleton } from '../../kit';
import { getUrlIfOnGitHub } from './github-url';
import { type LinkedPullRequest, parsePullRequestState } from './linked-pull-requests';
import { formatTimeAgo } from './view/format-time-ago';
import { getPullRequestStateClass, pullRequestStateIcon } from './view/pull-request-state-icon';

interface PullRequestChangeRowProps {
  pullRequest: LinkedPullRequest;
  onSelect(): void;
}

export function PullRequestChangeRow({ pullRequest, onSelect }: PullRequestChangeRowProps) {
  const { isTitleAwaited, number, title, author, authorEmail, avatarUrl, branch, updatedAt, url } =
    pullRequest;
  // Serves as the key into `pullRequestStateIcon`, so a state that the parser can return needs an
  // entry there.
  const state = parsePullRequestState(pullRequest.state);
  const age = formatTimeAgo(updatedAt);
  // If this is falsy, the link is left out and the row consists of the button alone.
  const githubUrl = getUrlIfOnGitHub(url);
  return (
    <div className="request-row">
      <button
        type="button"
        className={`change-row ${getPullRequestStateClass(state)}`}
        aria-label={`PR #${number}: ${title}`}
        onClick={onSelect}
      >
        <Icon icon={pullRequestStateIcon[state]} size={16} />
        <span className="change-row__title" title={title}>
          {isTitleAwaited ? <Skeleton className="awaited-words" /> : title}
        </span>
        {isTitleAwaited ? (
          <span className="change-row__meta">
            <Skeleton className="awaited-words" />
          </span>
        ) : (
          <span className="change-row__meta">
            {author && <PersonAvatar name={author} seed={authorEmail} src={avatarUrl} size="sm" />}
            <span>{author ?? 'Unknown author'}</span>
            {branch && <span title={branch}>{branch}</span>}
            {age && <span>{age}</span>}
          </span>
        )}
      </button>
      {githubUrl && (
        <ShortcutTooltip label={`Open PR #${number} on GitHub`}>
          <a
            className="icon-button request-row__link"
            href={githubUrl}
            target="_blank"
            rel="noopener noreferrer"
            aria-label={`Open PR #${number} on GitHub`}
          >
            <GitHubLogo size={14} />
          </a>
        </ShortcutTooltip>
      )}
    </div>
  );
}
