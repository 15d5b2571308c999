import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { toast } from '../../kit';
import { useLatest } from '../../kit/use-latest';
import { cloudApi } from '../../services/cloud/cloud-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { ProjectInvitation } from '../../services/cloud/projects/membership-requests';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';

const QUERY_KEY = ['project-invitations'];
const REFRESH_MS = 30_000;

/** Projects of others that the user has been asked to join. */
export interface ProjectInvitations {
  invitations: readonly ProjectInvitation[];
  error: string | null;
  /** Those that are being answered. */
  busy: ReadonlySet<string>;
  /** Nothing is known yet, or the user has asked. */
  loading: boolean;
  refresh(): Promise<void>;
  act(invitationId: string, answer: 'accept' | 'decline'): Promise<void>;
}

export const isPending = ({ status }: ProjectInvitation): boolean =>
  (status ?? 'pending') === 'pending';

/** The signed-in user's invitations to projects of others. */
export function useProjectInvitations(onAccepted: () => void): ProjectInvitations {
  const client = useQueryClient();
  const latestOnAccepted = useLatest(onAccepted);
  const [error, setError] = useState<string | null>(null);
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const [isAsked, setIsAsked] = useState(false);
  const {
    data,
    isError,
    isPending: isFirst,
  } = useQuery({
    queryKey: QUERY_KEY,
    queryFn: cloudApi.listProjectInvitationNotifications,
    refetchInterval: REFRESH_MS,
    retry: false,
  });

  useEffect(() => {
    const reload = () => void client.invalidateQueries({ queryKey: QUERY_KEY });
    window.addEventListener('focus', reload);
    userRealtimeChannel.on('projectAccessChanged', reload);
    userRealtimeChannel.on('reconcileRequired', reload);
    return () => {
      window.removeEventListener('focus', reload);
      userRealtimeChannel.off('projectAccessChanged', reload);
      userRealtimeChannel.off('reconcileRequired', reload);
    };
  }, [client]);

  const refresh = async () => {
    setError(null);
    setIsAsked(true);
    await client.invalidateQueries({ queryKey: QUERY_KEY });
    setIsAsked(false);
  };

  const act: ProjectInvitations['act'] = async (id, answer) => {
    if (busy.has(id)) return;
    setBusy((ids) => new Set([...ids, id]));
    setError(null);
    let failure: string | null = null;
    try {
      if (answer === 'accept') await cloudApi.acceptProjectInvitation(id);
      else await cloudApi.declineProjectInvitation(id);
      // A list that was asked for before does not know the answer.
      await client.cancelQueries({ queryKey: QUERY_KEY });
      client.setQueryData<ProjectInvitation[]>(QUERY_KEY, (known) =>
        known?.map((invitation) =>
          invitation.invitation_id === id
            ? {
                ...invitation,
                status: answer === 'accept' ? 'accepted' : 'declined',
                responded_at: new Date().toISOString(),
              }
            : invitation,
        ),
      );
    } catch (cause) {
      failure = failureText(cause, 'Could not update invitation.');
      setError(failure);
    }
    // Also a stale invitation tells that the projects have changed.
    if (answer === 'accept') latestOnAccepted()();
    setBusy((ids) => new Set([...ids].filter((other) => other !== id)));
    await client.invalidateQueries({ queryKey: QUERY_KEY });
    const known = client.getQueryData<ProjectInvitation[]>(QUERY_KEY);
    if (failure && !known?.some(({ invitation_id }) => invitation_id === id)) {
      // It is gone: beside another one the words would be taken for that one's.
      setError(null);
      toast.error(failure);
    }
  };

  return {
    invitations: data ?? [],
    error: error ?? (isError ? 'Could not refresh invitations. Please retry.' : null),
    busy,
    loading: isFirst || isAsked,
    refresh,
    act,
  };
}
