/*
 * Renders the body of the share dialog: the email form, the list of people with access and the
 * project or chat link. A SharingSession holds the loaded data, the busy flag and the error, and
 * this component redraws whenever that state changes. Only the recipients being entered are kept
 * here. User actions go to the session, which saves the change and then reloads the list, while
 * realtime events trigger the same reload when access changes elsewhere.
 */
import { Check, LoaderCircle } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import {
  Button,
  CopyIcon,
  ErrorBanner,
  Icon,
  Skeleton,
  useAnimatedIconHover,
  useCopyToClipboard,
} from '../../kit';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { InviteRosterRow } from './invite-roster-row';
import { RecipientField, type Recipients } from './recipient-field';
import { addRecipients, splitEmailList } from './recipients';
import type { InviteRosterEntry, ShareTarget } from './share-target';
import { SharingSession } from './sharing-session';
import './share-details.css';

/** Returns the current time, and updates it whenever the waiting time for resending an invitation ends. */
function useCurrentTime(roster: readonly InviteRosterEntry[]): number {
  const [now, setNow] = useState(Date.now);
  // Finds the earliest waiting time that has not ended yet. Entries without one count as 0 and
  // drop out, and if none remain, Math.min returns Infinity, for which the effect sets no timer.
  const nextResendTime = Math.min(
    ...roster.map(({ resendAvailableAt }) => resendAvailableAt ?? 0).filter((time) => time > now),
  );
  useEffect(() => {
    if (!Number.isFinite(nextResendTime)) return;
    // The extra millisecond takes the clock past the end, since a time only counts as over once it
    // is no longer greater than now. At 2000 with an end of 5000 the delay is 3001. If the end has
    // already passed because now is an old value, the timer fires after 1 ms.
    const timer = setTimeout(
      () => setNow(Date.now()),
      Math.max(1, nextResendTime - Date.now() + 1),
    );
    return () => clearTimeout(timer);
  }, [nextResendTime]);
  return now;
}

function CopyLinkButton({ link }: { link: string | null }) {
  const { copied, copy } = useCopyToClipboard();
  const { ref, hoverProps } = useAnimatedIconHover();
  return (
    <Button
      variant="outline"
      size="sm"
      disabled={!link}
      onClick={() => {
        // The link is null until sharing details are loaded, and also when the target has none to
        // offer. The button is disabled then.
        if (link) void copy(link);
      }}
      {...hoverProps}
    >
      {copied ? <Icon icon={Check} size={14} /> : <CopyIcon ref={ref} size={14} />}
      {copied ? 'Copied' : 'Copy link'}
    </Button>
  );
}

interface ShareDetailsProps {
  target: ShareTarget;
  headingId: string;
  /**
   * Called after a change has been saved, but not after a mere reload.
   */
  onMutated(): void;
}

/** Shows who has access, and lets the user share with others. Render it with a new `key` for each project or chat. */
export function ShareDetails({ target, headingId, onMutated }: ShareDetailsProps) {
  // Created on the first render and kept from then on, so a different target or onMutated passed
  // later does not reach the session. This is why each project or chat needs its own key.
  const [session] = useState(() => new SharingSession(target, onMutated));
  // While sharing is null, an error comes with a Retry button, and without an error placeholders
  // are shown. Once a list is loaded it stays visible beside later errors, which then have no
  // Retry.
  const { sharing, isBusy, error } = useSyncExternalStore(
    session.state.subscribe,
    session.state.getSnapshot,
  );
  useEffect(() => {
    void session.load();
    // The same function reference must go to on and off, or the listeners would outlive the
    // dialog. As an arrow property, refresh also keeps its session when passed on its own. It
    // ignores the event's data and reloads this target whatever the event is about.
    const { refresh } = session;
    userRealtimeChannel.on('projectAccessChanged', refresh);
    userRealtimeChannel.on('conversationAccessChanged', refresh);
    return () => {
      userRealtimeChannel.off('projectAccessChanged', refresh);
      userRealtimeChannel.off('conversationAccessChanged', refresh);
    };
  }, [session]);
  const [recipients, setRecipients] = useState<Recipients>({ emails: [], typed: '' });
  const roster = sharing?.roster ?? [];
  const now = useCurrentTime(roster);

  const share = async () => {
    // Includes an address that was typed but not yet made a tag, so pressing Share right away
    // still sends it. Duplicates of existing tags are dropped, regardless of case.
    const emails = addRecipients(recipients.emails, splitEmailList(recipients.typed));
    const isShared = await session.share(emails);
    // After a refused attempt, such as one with an invalid address, the entries stay in the field
    // so that the user can correct them.
    if (isShared) setRecipients({ emails: [], typed: '' });
  };

  return (
    <>
      <header className="modal-header">
        <h2 id={headingId}>{target.heading}</h2>
      </header>
      <form
        className="app-invite-modal__form"
        aria-label="Share by email"
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and reload the page.
          event.preventDefault();
          void share();
        }}
      >
        <RecipientField value={recipients} onChange={setRecipients} />
        <Button
          type="submit"
          disabled={isBusy || (!recipients.typed.trim() && recipients.emails.length === 0)}
        >
          {isBusy && <Icon icon={LoaderCircle} className="is-spinning" />}
          Share
        </Button>
      </form>
      <p className="app-invite-modal__hint">{target.hint}</p>
      {error && (
        <ErrorBanner
          title={error}
          className="app-invite-modal__error"
          {...(!sharing && { action: { label: 'Retry', onClick: () => void session.load() } })}
        />
      )}
      <section className="app-invite-modal__roster">
        {roster.length > 0 && (
          <>
            <h3>Shared with</h3>
            <ul>
              {roster.map((entry) => (
                <InviteRosterRow
                  key={entry.key}
                  entry={entry}
                  isBusy={isBusy}
                  isCoolingDown={(entry.resendAvailableAt ?? 0) > now}
                  onResend={(person) => void session.resend(person)}
                  onRemove={(person) => void session.remove(person)}
                />
              ))}
            </ul>
          </>
        )}
        {!sharing && !error && (
          <div role="status" aria-label="Loading sharing details">
            <Skeleton className="app-invite-modal__skeleton" />
            <Skeleton className="app-invite-modal__skeleton" />
          </div>
        )}
        {sharing && roster.length === 0 && (
          <>
            <h3>Not shared yet</h3>
            <p>{target.emptyHint}</p>
          </>
        )}
      </section>
      {target.linkHint && (
        <footer className="app-invite-modal__link">
          <p>{target.linkHint}</p>
          <CopyLinkButton link={sharing?.link ?? null} />
        </footer>
      )}
    </>
  );
}
