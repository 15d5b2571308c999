import { ExternalLink } from 'lucide-react';
import { PersonAvatar } from '../../../identity/person-avatar';
import { Icon, ShortcutTooltip } from '../../../kit';
import type { PullRequestDetails } from '../use-pull-request';
import { pullRequestStateClass, pullRequestStateIcon } from './pull-request-state-icon';

interface PullRequestHeaderProps {
  number: number;
  /** Null for one that is not on GitHub. */
  githubUrl: string | null;
  details: PullRequestDetails;
}

export function PullRequestHeader({ number, githubUrl, details }: PullRequestHeaderProps) {
  const { state, title, author, avatarUrl, baseBranch, headBranch } = details;
  return (
    <header className="request-header">
      <div className={`request-header__state ${pullRequestStateClass(state)}`}>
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
      <h2 className="request__title">{title}</h2>
      <p className="request-header__branches">
        <PersonAvatar name={author} src={avatarUrl} size="sm" />
        {author} wants to merge into {baseBranch ? <code>{baseBranch}</code> : 'the target branch'}{' '}
        from {headBranch ? <code>{headBranch}</code> : 'the source branch'}
      </p>
    </header>
  );
}
