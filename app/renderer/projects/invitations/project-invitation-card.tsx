/*
 * Shows one invitation as a card and lets the user answer it. The card keeps no state of its own:
 * the invitation's status decides whether it shows the two answer buttons or a sentence with the
 * answer that was given. A click goes to `state.act`, and the ids in `state.busy` come back to
 * disable both buttons while that answer is being sent.
 */
import { Folder } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import { parseServiceTimestamp } from '../../identity/format-age';
import { PersonAvatar } from '../../identity/person-avatar';
import { formatRelativeTime } from '../../identity/relative-time';
import { Button, classNames, Icon } from '../../kit';
import type { ProjectInvitation } from '../../services/cloud/projects/membership-requests';
import type { ProjectInvitations } from './use-project-invitations';
import { isPending } from './use-project-invitations';
import './project-invitation-card.css';

/**
 * Created once for all cards, since building a formatter costs more than using it. The undefined
 * locale selects the runtime's default one.
 */
const fullTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });

function AnswerTime({ invitation }: { invitation: ProjectInvitation }) {
  // An unanswered invitation has no answer time, so its creation time is shown instead.
  const text = invitation.responded_at ?? invitation.created_at;
  const time = parseServiceTimestamp(text);
  // Without a readable time nothing is rendered, because `toISOString` throws a RangeError for an
  // invalid date.
  if (time === null) return null;
  return (
    <time dateTime={new Date(time).toISOString()} title={fullTime.format(time)}>
      {formatRelativeTime(text)}
    </time>
  );
}

interface ProjectInvitationCardProps {
  invitation: ProjectInvitation;
  /**
   * Only these two members are needed, so a caller can pass the whole result of the hook.
   */
  state: Pick<ProjectInvitations, 'busy' | 'act'>;
  compact?: boolean;
  /**
   * Appears beside the answer buttons, and therefore only while the invitation is pending.
   */
  navigation?: ReactNode;
}

/** Shows an invitation with the user's answer, or with buttons to answer it. */
export function ProjectInvitationCard({
  invitation,
  state,
  compact = false,
  navigation,
}: ProjectInvitationCardProps) {
  const { invitation_id: id, project_name: project, invited_email, status } = invitation;
  // Uses `||` rather than `??`, so that an empty name also becomes "Host".
  const host = invitation.invited_by || 'Host';
  // Returns a click handler rather than answering at once: `answer('accept')` runs during
  // rendering, and the request starts with the click.
  const answer = (choice: 'accept' | 'decline') => () => void state.act(id, choice);
  const isBusy = state.busy.has(id);
  return (
    <article
      className={classNames('project-invitation-card', compact && 'is-compact')}
      aria-label={`Invitation to ${project}`}
    >
      <PersonAvatar size="sm" name={host} seed={invitation.invited_by_email} />
      <div>
        <p>
          {isPending(invitation) ? (
            <>
              <b title={host}>{host}</b> {compact ? 'shared' : 'shared project'}
            </>
          ) : (
            <>
              {status === 'declined' ? 'Rejected' : 'Accepted'} project from <b>{host}</b>
            </>
          )}
          <AnswerTime invitation={invitation} />
        </p>
        <p
          className="project-invitation-card__project"
          title={`${project} · Invited email: ${invited_email}`}
        >
          <Icon icon={Folder} size={compact ? 14 : 16} />
          {project}
        </p>
        {isPending(invitation) && (
          <div className="project-invitation-card__actions">
            {/* The key creates new buttons for each invitation, so that a double click doesn't answer the next one
                too. */}
            <Fragment key={id}>
              <Button
                size="sm"
                variant={compact ? 'outline' : 'default'}
                disabled={isBusy}
                onClick={answer('accept')}
              >
                Accept
              </Button>
              <Button
                size="sm"
                variant={compact ? 'ghost' : 'outline'}
                disabled={isBusy}
                onClick={answer('decline')}
              >
                Reject
              </Button>
            </Fragment>
            {navigation}
          </div>
        )}
      </div>
    </article>
  );
}
