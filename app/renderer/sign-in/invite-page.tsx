import { CircleAlert, MessagesSquare } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { cloudApi } from '../cloud/cloud-api';
import type { InvitePreview } from '../cloud/conversations/sharing-requests';
import { Button, ErrorBanner, Icon, WindowControls, WorkingIndicator } from '../kit';
import { useAuth } from '../session/auth-provider';
import './invite-page.css';

const UNAVAILABLE = 'This share link is unavailable.';
const ACCESS_DENIED =
  'This account cannot access this conversation. Sign in with an allowed verified email, or ask the host for access.';

export function inviteJoinErrorMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  const isDenied = /cannot access this conversation|not invited/i.test(message);
  return isDenied || !message ? ACCESS_DENIED : message;
}

interface Invite {
  preview: InvitePreview | null;
  isLoading: boolean;
  error: string | null;
}

const LOADING: Invite = { preview: null, isLoading: true, error: null };

/** What the link leads to. An answer for another link than the current one counts for nothing. */
function useInvite(token: string) {
  const [invite, setInvite] = useState(LOADING);
  const setError = (error: string | null) => setInvite((known) => ({ ...known, error }));
  useEffect(() => {
    let isCurrent = true;
    const settle = (result: Partial<Invite>) => {
      if (isCurrent) setInvite({ ...LOADING, isLoading: false, ...result });
    };
    setInvite(LOADING);
    cloudApi.previewInvite(token).then(
      (preview) => settle({ preview }),
      (cause) =>
        settle({
          error: cause instanceof Error ? cause.message : 'Failed to load shared conversation',
        }),
    );
    return () => {
      isCurrent = false;
    };
  }, [token]);
  return { ...invite, setError };
}

export interface InviteJoinPageProps {
  token: string;
  onJoined: (conversationId: string) => void;
}

/** Opens a conversation that its host has shared. */
export function InviteJoinPage({ token, onJoined }: InviteJoinPageProps) {
  const { status } = useAuth();
  const { preview, isLoading, error, setError } = useInvite(token);
  const [isJoining, setIsJoining] = useState(false);
  const joinedByItself = useRef<string | null>(null);

  const join = async () => {
    setIsJoining(true);
    setError(null);
    try {
      onJoined((await cloudApi.joinInvite(token)).conversation_id);
    } catch (cause) {
      setError(inviteJoinErrorMessage(cause));
    } finally {
      setIsJoining(false);
    }
  };

  const isActive = preview?.status === 'active';
  const canJoin = status === 'authenticated' && isActive;
  const joinOnce = useEffectEvent(() => {
    if (joinedByItself.current === token) return;
    joinedByItself.current = token;
    void join();
  });
  useEffect(() => {
    if (canJoin) joinOnce();
  }, [canJoin]);

  const state = (): ReactNode => {
    if (isLoading) return <WorkingIndicator label="Loading shared conversation" />;
    if (!isActive) return UNAVAILABLE;
    if (status !== 'authenticated') return 'Sign in, then reopen this share link.';
    if (isJoining) return <WorkingIndicator label="Checking access" />;
    return (
      <Button size="lg" onClick={() => void join()}>
        Open conversation
      </Button>
    );
  };
  const isUnavailable = !isLoading && !isActive;
  const host = preview?.host_display_name;

  return (
    <main className="invite window-drag-region">
      <div className="invite__controls">
        <WindowControls />
      </div>
      <div className="invite__content">
        <span className="invite__icon" data-unavailable={isUnavailable || undefined}>
          <Icon icon={isUnavailable ? CircleAlert : MessagesSquare} size={24} />
        </span>
        <h1>{preview?.title || 'Shared conversation'}</h1>
        <p className="invite__host">
          {host
            ? `${host} shared this Vostrel conversation.`
            : 'This Vostrel conversation was shared with selected people.'}
        </p>
        <div className="invite__state">{state()}</div>
        {/* The service may say just the same. */}
        {error && error !== UNAVAILABLE && (
          <ErrorBanner className="error-banner--soft" title={error} />
        )}
      </div>
    </main>
  );
}
