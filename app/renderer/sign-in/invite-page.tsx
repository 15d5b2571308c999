/*
 * Shows the page for one share link. It loads a preview for the token and joins the conversation
 * by itself as soon as the preview is active and the user is authenticated, in whichever order
 * these two happen. `useInvite` holds the preview, the loading state and the error, and
 * `Invitation` adds the joining state and derives from both what appears. Failed joins write to
 * the same error field as failed loads, so one banner serves both. A successful join ends with
 * `onJoined`, which receives the conversation's id.
 */
import { CircleAlert, MessagesSquare } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { PersonAvatar } from '../identity/person-avatar';
import { Button, ErrorBanner, Icon, WorkingIndicator } from '../kit';
import { cloudApi } from '../services/cloud/cloud-api';
import type { InvitePreview } from '../services/cloud/conversations/sharing-requests';
import { getFailureMessage, isNoResponseError } from '../services/cloud/errors/failure-text';
import { useAuth } from '../services/session/auth-provider';
import { useOnAuthRecovered } from '../services/session/on-auth-recovered';
import { LoginColumn } from './login-column';

/**
 * Also compared with the error before the banner is shown, so that a failure with exactly this
 * text doesn't appear twice.
 */
const UNAVAILABLE = 'This share link is unavailable.';
const ACCESS_DENIED =
  'This account cannot access this conversation. Sign in with an allowed verified email, or ask the host for access.';

/**
 * Replaces messages about a missing invitation with advice on what to do. A message containing
 * "Not invited", in upper or lower case, becomes `ACCESS_DENIED`, while other messages are
 * returned unchanged.
 */
export function inviteJoinErrorMessage(error: unknown): string {
  const message = getFailureMessage(error, ACCESS_DENIED);
  return /cannot access this conversation|not invited/i.test(message) ? ACCESS_DENIED : message;
}

interface Invite {
  preview: InvitePreview | null;
  isLoading: boolean;
  isUnreachable: boolean;
  error: string | null;
}

/**
 * The results of a request are built on this value, so a field that they don't set falls back to
 * empty instead of keeping its earlier content.
 */
const LOADING: Invite = { preview: null, isLoading: true, isUnreachable: false, error: null };

/** Loads information about the shared conversation. */
function useInvite(token: string) {
  const [invite, setInvite] = useState(LOADING);
  const load = async () => {
    setInvite(LOADING);
    try {
      const preview = await cloudApi.previewInvite(token);
      setInvite({ ...LOADING, isLoading: false, preview });
    } catch (cause) {
      const error = getFailureMessage(cause, 'Failed to load shared conversation');
      setInvite({
        ...LOADING,
        isLoading: false,
        isUnreachable: isNoResponseError(cause),
        error,
      });
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: must load automatically only once
  useEffect(() => void load(), []);
  // Repeats the request only if the last one got no response. After other failures, the page stays
  // as it is.
  useOnAuthRecovered(() => {
    if (invite.isUnreachable) void load();
  });
  // Changes the latest state through a function, because `join` may run with values from an older
  // render and must not overwrite the preview.
  const setError = (error: string | null) => setInvite((known) => ({ ...known, error }));
  return { ...invite, load, setError };
}

export interface InviteJoinPageProps {
  token: string;
  onJoined: (conversationId: string) => void;
}

/**
 * The key makes React create a new `Invitation` for another token. Without it, the new link would
 * neither be loaded nor joined, because both happen once per mounted component.
 */
export const InviteJoinPage = (props: InviteJoinPageProps) => (
  <Invitation key={props.token} {...props} />
);

function Invitation({ token, onJoined }: InviteJoinPageProps) {
  const { status } = useAuth();
  const { preview, isLoading, isUnreachable, error, load, setError } = useInvite(token);
  const [isJoining, setIsJoining] = useState(false);
  const hasJoinedAutomatically = useRef(false);
  const isShown = useRef(false);
  // Sets the value here and not only initially, because React's strict mode runs the cleanup and
  // then the effect again, which would otherwise leave it false.
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const join = async () => {
    setIsJoining(true);
    setError(null);
    try {
      const { conversation_id } = await cloudApi.joinInvite(token);
      // Doesn't open the conversation if the user has left the page in the meantime.
      if (isShown.current) onJoined(conversation_id);
    } catch (cause) {
      setError(inviteJoinErrorMessage(cause));
    } finally {
      setIsJoining(false);
    }
  };

  const isActive = preview?.status === 'active';
  const canJoin = status === 'authenticated' && isActive;
  const joinOnce = useEffectEvent(() => {
    if (hasJoinedAutomatically.current) return;
    // Set before the request starts, so that signing out and in again doesn't cause a second
    // automatic attempt. After a failure, only the button tries again.
    hasJoinedAutomatically.current = true;
    void join();
  });
  useEffect(() => {
    if (canJoin) joinOnce();
  }, [canJoin]);

  // The order matters: `preview` is null while loading and after a failed load, so both cases must
  // be handled before `isActive` is checked. Otherwise, the link would be called unavailable too
  // early.
  const state = (): ReactNode => {
    if (isLoading) return <WorkingIndicator label="Loading shared conversation" />;
    if (isUnreachable) {
      return (
        <Button size="lg" className="login-button" onClick={() => void load()}>
          Retry
        </Button>
      );
    }
    if (!isActive) return <p>{UNAVAILABLE}</p>;
    if (status !== 'authenticated') return <p>Sign in, then reopen this share link.</p>;
    if (isJoining) return <WorkingIndicator label="Checking access" />;
    return (
      <Button size="lg" className="login-button" onClick={() => void join()}>
        Open conversation
      </Button>
    );
  };
  const isUnavailable = !isLoading && !isActive;
  const host = preview?.host_display_name;

  return (
    <main className="sheet invite window-drag-region">
      <LoginColumn
        title={preview?.title || 'Shared conversation'}
        icon={
          <Icon
            icon={isUnavailable ? CircleAlert : MessagesSquare}
            color={isUnavailable ? 'var(--warning)' : 'var(--accent)'}
          />
        }
        entries={[
          <p key="host" className="login__host">
            {host && <PersonAvatar name={host} seed={preview.host_email} size="sm" />}
            {host
              ? `${host} shared this Vostrel conversation.`
              : 'This Vostrel conversation was shared with selected people.'}
          </p>,
          state(),
          error && error !== UNAVAILABLE && (
            <ErrorBanner key="error" className="error-banner--soft" title={error} />
          ),
        ]}
      />
    </main>
  );
}
