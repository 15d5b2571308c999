/*
 * Shows one pending invitation at a time in the sidebar, with buttons to dismiss it or to go to
 * the next one. Dismissing first marks the invitation as leaving, and a timer then adds it to the
 * dismissed ids, which filter the shared list. Dismissals live only in this component's state, so
 * they are forgotten when it unmounts.
 */
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button, classNames, ErrorBanner, Icon, prefersReducedMotion } from '../../kit';
import { ProjectInvitationCard } from './project-invitation-card';
import { useProjectInvitationsContext } from './project-invitations-provider';
import { isPending } from './use-project-invitations';

/**
 * How long, in milliseconds, a dismissed card stays for its exit; with reduced motion the wait is
 * 0.
 */
const EXIT_MS = 180;

/** Shows the unanswered invitations, one at a time. Dismissed ones remain in the notifications. */
export function SidebarInvitationBanner({
  onVisibilityChange,
}: {
  onVisibilityChange(hasPending: boolean): void;
}) {
  const state = useProjectInvitationsContext();
  const [dismissed, setDismissed] = useState<readonly string[]>([]);
  const [leaving, setLeaving] = useState<string | null>(null);
  // May lie past the end of the list, since the list can shrink at any time; `index` brings it
  // back into range.
  const [position, setPosition] = useState(0);
  const pending = state.invitations.filter(
    (invitation) => isPending(invitation) && !dismissed.includes(invitation.invitation_id),
  );
  const count = pending.length;
  useEffect(() => onVisibilityChange(count > 0), [onVisibilityChange, count]);
  useEffect(() => {
    if (!leaving) return;
    const timer = setTimeout(
      () => {
        setDismissed((ids) => [...ids, leaving]);
        setLeaving(null);
      },
      prefersReducedMotion() ? 0 : EXIT_MS,
    );
    // Stops the timer on unmount, so that a removed banner changes no state.
    return () => clearTimeout(timer);
  }, [leaving]);

  // Wraps around: with 3 invitations, "next" on the last sets position 3, and 3 % 3 shows the
  // first again. With none, the result is NaN, which finds no invitation.
  const index = position % count;
  const shownInvitation = pending[index];
  // Must come after all hooks, because React needs the same hooks to run in every render.
  if (!shownInvitation) return null;
  const id = shownInvitation.invitation_id;
  return (
    <section
      className={classNames(
        'sidebar-nudge-card sidebar-project-invitation',
        leaving === id && 'is-dismissing',
      )}
    >
      <Button
        variant="ghost"
        size="icon-sm"
        className="icon-button"
        title="Dismiss banner; invitation remains in Notifications"
        aria-label="Dismiss invitation banner"
        aria-disabled={leaving !== null}
        onClick={() => leaving ?? setLeaving(id)}
      >
        <Icon icon={X} size={14} />
      </Button>
      {state.error && <ErrorBanner title={state.error} />}
      <ProjectInvitationCard
        invitation={shownInvitation}
        state={state}
        compact
        navigation={
          count > 1 && (
            <Button
              variant="ghost"
              size="sm"
              className="project-invitation-card__next"
              aria-label={`Next invitation, ${index + 1} of ${count}`}
              onClick={() => setPosition(index + 1)}
            >
              <span aria-hidden="true">
                {index + 1}/{count}
              </span>
            </Button>
          )
        }
      />
    </section>
  );
}
