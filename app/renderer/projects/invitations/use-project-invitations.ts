/*
 * Keeps the signed-in user's invitations in the query cache and sends the answers to them. The
 * list reloads on a timer, on window focus and on realtime events; a change reported during a
 * request sets a flag that causes one more load afterwards. An answer is written into the cached
 * list at once, and a reload then replaces it with the service's list.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { toast } from '../../kit';
import { useLatestCallback } from '../../kit/use-latest-callback';
import { isFailing } from '../../services/cloud/account-query-client';
import { cloudApi } from '../../services/cloud/cloud-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { ProjectInvitation } from '../../services/cloud/projects/membership-requests';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';

const QUERY_KEY = ['project-invitations'];
const REFRESH_MS = 30_000;

/** The user's invitations to other people's projects. */
export interface ProjectInvitations {
  invitations: readonly ProjectInvitation[];
  error: string | null;
  /** The ids of invitations that are being answered. */
  busy: ReadonlySet<string>;
  /** Whether the first list is being loaded, or the user has requested a refresh. */
  loading: boolean;
  refresh(): Promise<void>;
  act(invitationId: string, answer: 'accept' | 'decline'): Promise<void>;
}

/**
 * An invitation without a status counts as pending.
 */
export const isPending = ({ status }: ProjectInvitation): boolean =>
  (status ?? 'pending') === 'pending';

/** Loads the invitations of the signed-in user, and answers them. */
export function useProjectInvitations(onAccepted: () => void): ProjectInvitations {
  const client = useQueryClient();
  // Lets a running `act` call the callback of the latest render, even if the parent has passed a
  // new one meanwhile.
  const reportAccepted = useLatestCallback(onAccepted);
  const [error, setError] = useState<string | null>(null);
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set());
  const [isRefreshing, setIsRefreshing] = useState(false);
  const query = useQuery({
    queryKey: QUERY_KEY,
    queryFn: cloudApi.listProjectInvitationNotifications,
    refetchInterval: REFRESH_MS,
    retry: false,
  });

  /** Whether something has changed since the running request began, so that its answer may be outdated. */
  const isOutdated = useRef(false);
  const { isFetching } = query;
  useEffect(() => {
    if (isFetching || !isOutdated.current) return;
    // Cleared before the reload starts, so that a change reported during the new request can set
    // it again.
    isOutdated.current = false;
    void client.invalidateQueries({ queryKey: QUERY_KEY });
  }, [client, isFetching]);
  useEffect(() => {
    const reload = () => {
      // Invalidating now could cancel the running request and start over with each event. The flag
      // instead merges any number of events into one later load.
      if (client.isFetching({ queryKey: QUERY_KEY })) isOutdated.current = true;
      else void client.invalidateQueries({ queryKey: QUERY_KEY });
    };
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
    setIsRefreshing(true);
    // This promise also resolves when the reload fails, so the refreshing state ends either way;
    // the failure shows through the query.
    await client.invalidateQueries({ queryKey: QUERY_KEY });
    setIsRefreshing(false);
  };

  const act: ProjectInvitations['act'] = async (id, answer) => {
    if (busy.has(id)) return;
    // Builds a new set, because React would not render again for the same, mutated one.
    setBusy((ids) => new Set([...ids, id]));
    setError(null);
    let failure: string | null = null;
    try {
      if (answer === 'accept') await cloudApi.acceptProjectInvitation(id);
      else await cloudApi.declineProjectInvitation(id);
      // A list requested before the answer could arrive later and show the invitation as pending
      // again, so that request is cancelled before the cache is changed.
      await client.cancelQueries({ queryKey: QUERY_KEY });
      // If no list has been loaded yet, the updater returns undefined and the cache stays as it
      // is.
      client.setQueryData<ProjectInvitation[]>(QUERY_KEY, (invitations) =>
        invitations?.map((invitation) =>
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
      failure = getFailureMessage(cause, 'Could not update invitation.');
      setError(failure);
    }
    // Reports the acceptance even if the request failed, because the service may have added the user to the project
    // before the error.
    if (answer === 'accept') reportAccepted();
    // Frees the buttons before the reload, so that they don't wait for the list.
    setBusy((ids) => new Set([...ids].filter((other) => other !== id)));
    await client.invalidateQueries({ queryKey: QUERY_KEY });
    const listedInvitations = client.getQueryData<ProjectInvitation[]>(QUERY_KEY);
    // Without a card for this invitation, the error would have no place beside it. So it moves to
    // a toast, and the inline error is cleared to avoid showing it twice.
    if (failure && !listedInvitations?.some(({ invitation_id }) => invitation_id === id)) {
      setError(null);
      toast.error(failure);
    }
  };

  // When the first load has failed, a new request makes the query pending again; this value then
  // keeps `loading` false and the error visible. An error from an answer takes precedence over the
  // refresh error.
  const hasFailed = isFailing(query);
  return {
    invitations: query.data ?? [],
    error: error ?? (hasFailed ? 'Could not refresh invitations. Please retry.' : null),
    busy,
    loading: (query.isPending && !hasFailed) || isRefreshing,
    refresh,
    act,
  };
}
