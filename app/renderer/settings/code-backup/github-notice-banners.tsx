/*
 * Turns the current status into banners with buttons. The notices name a remedy as a plain word,
 * and the table here maps that word to the matching operation on `github` or to the dialog for the
 * CLI. Without a status nothing is shown.
 */
import { ErrorBanner } from '../../kit';
import { getGitHubNotices, type NoticeRemedy } from './github-notices';
import type { GitHubConnection } from './use-github-connection';

/** Shows problems with the user's GitHub connections, each with a button to solve it. */
export function GitHubNoticeBanners({
  github,
  onOpenGitHubCliDialog,
}: {
  github: GitHubConnection;
  onOpenGitHubCliDialog(): void;
}) {
  const { isBusy: disabled, isRefreshing, status } = github;
  const connect = (label: string) => ({
    label,
    disabled,
    variant: 'primary' as const,
    onClick: () => void github.connect(),
  });
  // Used twice: alone, and as the second button of "accounts".
  const refresh = {
    label: isRefreshing ? 'Checking…' : 'Refresh accounts',
    disabled,
    variant: 'secondary' as const,
    onClick: github.refresh,
  };
  // `satisfies` makes the compiler reject this table if a remedy has no entry. Notices without a
  // remedy get no button.
  const actions = {
    authorize: { action: connect('Authorize GitHub App') },
    reconnect: { action: connect('Reconnect GitHub App') },
    refresh: { action: refresh },
    accounts: {
      action: {
        label: 'Change CLI',
        disabled,
        variant: 'primary' as const,
        onClick: onOpenGitHubCliDialog,
      },
      secondaryAction: refresh,
    },
  } satisfies Record<NoticeRemedy, object>;
  return (
    status &&
    getGitHubNotices(status).map(({ remedy, ...notice }) => (
      <ErrorBanner
        key={notice.title}
        className="github-notice"
        {...notice}
        {...(remedy && actions[remedy])}
      />
    ))
  );
}
