/*
 * Renders the commits of a pull request from activity that the caller has already loaded. The list
 * component covers the loading, error, empty and shortened cases around the rows, and each row
 * turns one commit into a title, an optional body and a line about its age. Nothing is fetched or
 * kept in state here, so the caller decides when the data changes.
 */
import { getSignedInUserEmailIfNamed, PersonAvatar } from '../../../identity/person-avatar';
import { EmptyState, ErrorBanner, PanelSkeleton } from '../../../kit';
import { formatItemCount } from '../../../kit/format-count';
import type { Discussion, PullRequestCommit } from '../use-pull-request-activity';
import { formatTimeAgo } from './format-time-ago';

const SHORT_ID = 8;

function CommitRow({ commit }: { commit: PullRequestCommit }) {
  const { sha, author, authorEmail, avatarUrl, createdAt } = commit;
  // A message of "Fix login", a blank line and "Handle expired tokens" gives the title "Fix login"
  // and the body "Handle expired tokens", because the trim below drops the blank line.
  const [title = '', ...more] = commit.message.split('\n');
  const body = more.join('\n').trim();
  // Empty if the time is invalid. The row then reads "committed to this pull request" instead of
  // showing an age.
  const age = formatTimeAgo(createdAt);
  return (
    <li className="commit-row">
      <PersonAvatar
        name={author}
        // Uses the signed-in user's avatar color for their own commits, even if these contain another email address.
        seed={getSignedInUserEmailIfNamed(author) ?? authorEmail}
        src={avatarUrl}
        size="sm"
      />
      <p className="commit-row__title">
        {title.trim() || 'Untitled commit'}
        <code title={sha}>{sha.slice(0, SHORT_ID)}</code>
      </p>
      {body && <p className="commit-row__body">{body}</p>}
      <small>
        {author} committed {age || 'to this pull request'}
      </small>
    </li>
  );
}

export function PullRequestCommitList({
  discussion: { activity, isLoading, error },
}: {
  discussion: Discussion;
}) {
  // Without activity, the list counts as empty, so the empty state below also has to check that
  // nothing is loading and nothing failed. The rows don't depend on those checks: commits that are
  // already there stay visible next to a skeleton or an error.
  const { commits = [], commitsHasMore = false } = activity ?? {};
  return (
    <section className="commit-list" aria-label="Pull request commits">
      <header className="visually-hidden">
        <h3>
          {formatItemCount(commits, commitsHasMore)} {commits.length === 1 ? 'commit' : 'commits'}
        </h3>
        <p>Changes included in this pull request.</p>
      </header>
      {isLoading && <PanelSkeleton label="Loading commits" variant="list" count={3} />}
      {error && <ErrorBanner title={error} />}
      {!isLoading && !error && commits.length === 0 && (
        <EmptyState
          kind="files"
          title="No commits to show"
          description="The provider did not return any commits for this pull request."
        />
      )}
      <ul>
        {commits.map((commit) => (
          <CommitRow key={commit.sha} commit={commit} />
        ))}
      </ul>
      {commitsHasMore && <ErrorBanner tone="info" title="Showing the first 50 commits." />}
    </section>
  );
}
