/*
 * Shows a bell button with a dot for pending invitations, and a drawer that lists the invitations.
 * Both read them from the same context, so the bell's count matches the list, while the parent
 * decides whether the drawer is open. Each opening loads the list again and moves the focus into
 * the drawer; closing it from inside returns the focus to the bell.
 */
import { RefreshCw, X } from 'lucide-react';
import { type RefObject, useEffect, useEffectEvent, useId, useRef } from 'react';
import { createPortal } from 'react-dom';
import {
  BellIcon,
  Button,
  EmptyState,
  ErrorBanner,
  Icon,
  IconButton,
  Skeleton,
  useAnimatedIconHover,
  useMotionPresence,
} from '../../kit';
import { ProjectInvitationCard } from './project-invitation-card';
import { useProjectInvitationsContext } from './project-invitations-provider';
import { isPending } from './use-project-invitations';
import './notifications-drawer.css';

interface NotificationsDrawerProps {
  accountEmail: string | null;
  open: boolean;
  onOpenChange(open: boolean): void;
}

interface DrawerProps extends Omit<NotificationsDrawerProps, 'onOpenChange'> {
  /**
   * Comes from `useMotionPresence` in the outer component, and is used here to move the focus.
   */
  panel: RefObject<HTMLElement | null>;
  onClose(): void;
}

function Drawer({ accountEmail, open, onClose, panel }: DrawerProps) {
  const titleId = useId();
  const state = useProjectInvitationsContext();
  // Has the same signature as `act` in the context, so the cards can take it in place of the
  // original.
  const answer: typeof state.act = (...choice) => {
    // Moves the focus to the drawer, because the clicked button disappears. Without the focus, Escape would no longer
    // close the drawer.
    panel.current?.focus();
    return state.act(...choice);
  };
  // An effect event sees the latest `state` without being a dependency. If the effect depended on
  // `state`, a refresh that changes it could start the next refresh, without end.
  const refresh = useEffectEvent(() => void state.refresh());
  useEffect(() => {
    // The drawer can still be on the page after it was closed. It must not reload then, or take
    // the focus back from the bell.
    if (!open) return;
    refresh();
    // Works only because of `tabIndex={-1}`, as an `aside` can't take the focus by default.
    // `inert` is already gone, because effects run after the DOM was updated.
    panel.current?.focus();
  }, [open, panel]);
  // While the drawer is closing, `inert` keeps the keyboard and the pointer out of it. The
  // placeholders appear only if there are no earlier invitations to show, so a refresh leaves the
  // cards in place. The empty state also waits until nothing is loading and there is no error,
  // because the list may be empty for those reasons.
  return (
    <aside
      ref={panel}
      className="notifications-drawer"
      data-state={open ? 'open' : 'closed'}
      aria-labelledby={titleId}
      tabIndex={-1}
      inert={!open}
      onKeyDown={({ key }) => key === 'Escape' && onClose()}
    >
      <header>
        <h2 id={titleId}>Notifications</h2>
        <Button
          variant="ghost"
          size="icon-sm"
          className="icon-button"
          title="Refresh invitations"
          aria-label="Refresh invitations"
          disabled={state.loading}
          onClick={() => void state.refresh()}
        >
          <Icon icon={RefreshCw} className={state.loading ? 'is-spinning' : undefined} />
        </Button>
        <IconButton icon={X} size={16} title="Close invitations" onClick={onClose} />
      </header>
      <div className="notifications-drawer__body" aria-busy={state.loading}>
        {accountEmail && <p className="visually-hidden">Signed in as {accountEmail}</p>}
        {state.error && <ErrorBanner title={state.error} />}
        {state.loading && state.invitations.length === 0 && (
          <div role="status" aria-label="Loading invitations">
            {[0, 1, 2].map((row) => (
              <Skeleton key={row} className="notifications-drawer__skeleton" />
            ))}
          </div>
        )}
        {!state.loading && !state.error && state.invitations.length === 0 && (
          <EmptyState
            kind="notifications"
            title="No notifications yet"
            description="Project invitations and updates will appear here."
          />
        )}
        {state.invitations.map((invitation) => (
          <ProjectInvitationCard
            key={invitation.invitation_id}
            invitation={invitation}
            state={{ busy: state.busy, act: answer }}
          />
        ))}
      </div>
    </aside>
  );
}

/** A bell button that opens a drawer next to the page, with the invitations to other people's projects. */
export function NotificationsDrawer({ onOpenChange, ...drawer }: NotificationsDrawerProps) {
  const { open } = drawer;
  const { invitations } = useProjectInvitationsContext();
  const bell = useRef<HTMLButtonElement>(null);
  const { ref, hoverProps } = useAnimatedIconHover();
  // Answered invitations can remain in the list, so its length would be too high for the label and
  // the dot.
  const pending = invitations.filter(isPending).length;
  const label = `Project invitations (${pending} pending)`;
  // The drawer is rendered as long as `present` is true, rather than `open`, so that it can remain
  // on the page for its closing motion.
  const { ref: panel, present } = useMotionPresence<HTMLElement>(open);
  // Used for closing from inside the drawer, with Escape or the X button, where the focus would
  // otherwise be lost. The bell's own click calls `onOpenChange` directly.
  const close = () => {
    onOpenChange(false);
    bell.current?.focus();
  };
  // The portal places the drawer in the main area instead of inside the bell's `span`. The body
  // takes its place if there is no `.app-main`, as when a test renders the drawer alone.
  return (
    <span className="project-notifications">
      <Button
        ref={bell}
        variant="ghost"
        size="icon-sm"
        className="icon-button"
        title={label}
        aria-label={label}
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
        {...hoverProps}
      >
        <BellIcon ref={ref} size={16} duration={0.6} />
      </Button>
      {pending > 0 && <span className="project-notifications__dot" />}
      {present &&
        createPortal(
          <Drawer {...drawer} panel={panel} onClose={close} />,
          document.querySelector('.app-main') ?? document.body,
        )}
    </span>
  );
}
