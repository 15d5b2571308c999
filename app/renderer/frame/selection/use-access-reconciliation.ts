/*
 * Feeds signs of lost access into one set of handlers, which is given the selection store to act
 * on. The signs come from the loaded project list, the metadata of the open conversation, the
 * account's realtime events and projects that the user leaves. The handlers are created once per
 * mount, while listeners and connection follow the signed-in user.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { DraftStore } from '../../composer/settings/draft-store';
import type { ConversationMetadata } from '../../conversation/records/use-conversation-metadata';
import { toast } from '../../kit';
import { usePromptDrafts } from '../../services/cloud/account-query-client';
import type { Project } from '../../services/cloud/projects/project';
import { onProjectLeft } from '../../services/placement/leave-announcements';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import {
  createHandlersForInaccessibleChatsAndProjects,
  type InaccessibleItemHandlerInputs,
} from './access-reconciliation';
import type { SelectionStore } from './selection-owner';

const NOTICE = 'access-lost';
/** The message stays for a minute, so that users who weren't looking at the window notice it. */
const NOTICE_MS = 60_000;

interface ReconciledState {
  /** Null until a user has signed in. */
  userId: string | null;
  conversationId: string | null;
  metadata: Pick<ConversationMetadata, 'conversation' | 'accessLost' | 'error'>;
  /** Null until the projects are loaded. */
  availableProjects: readonly Project[] | null;
}

/** Closes chats and projects to which the user has lost access, and keeps the account's event channel connected. */
export function useAccessReconciliation(
  selectionStore: SelectionStore,
  app: Pick<InaccessibleItemHandlerInputs, 'invalidateSidebar' | 'refreshCollaborators'>,
  { userId, conversationId, metadata, availableProjects }: ReconciledState,
): void {
  const client = useQueryClient();
  const drafts = usePromptDrafts(DraftStore);
  // The initializer runs only on mount, so the handlers keep their identity and the effects below
  // don't restart on each render. They also keep the client, store, drafts and app callbacks of
  // the first render; later values of these aren't picked up.
  const [reconciliation] = useState(() =>
    createHandlersForInaccessibleChatsAndProjects({
      client,
      selectionStore,
      drafts,
      ...app,
      // Showing and dismissing use the same id, so an empty message takes down the notice shown
      // earlier.
      setNotice(message) {
        if (message) toast(message, { id: NOTICE, duration: NOTICE_MS });
        else toast.dismiss(NOTICE);
      },
    }),
  );

  useEffect(() => {
    // Null is skipped, but an empty list is passed on: it means that the projects are loaded and
    // none is accessible, which can close the open chat.
    if (availableProjects) reconciliation.projectsChanged(availableProjects);
  }, [reconciliation, availableProjects]);

  // A conversation that is still present in the metadata counts as readable, even if accessLost is
  // set.
  const isUnreadable = metadata.accessLost && !metadata.conversation;
  useEffect(() => {
    if (conversationId && isUnreadable) {
      reconciliation.conversationUnreadable(conversationId, metadata.error);
    }
  }, [reconciliation, conversationId, isUnreadable, metadata.error]);

  useEffect(() => {
    if (!userId) return;
    const {
      conversationAccessChanged,
      conversationUpdated,
      projectAccessChanged,
      reconcileRequired,
    } = reconciliation;
    // Kept in a constant because the cleanup must pass the same function to off; a new arrow
    // function there would leave this listener registered.
    const projectChanged = (change: { projectId: string; action: string }) =>
      void projectAccessChanged(change);
    userRealtimeChannel.on('conversationAccessChanged', conversationAccessChanged);
    userRealtimeChannel.on('conversationUpdated', conversationUpdated);
    userRealtimeChannel.on('projectAccessChanged', projectChanged);
    userRealtimeChannel.on('reconcileRequired', reconcileRequired);
    // Leaving a project takes the same path as a revoked event from the channel. The second
    // argument, true, is passed only here and tells the two apart.
    const endLeft = onProjectLeft(
      (projectId) => void projectAccessChanged({ projectId, action: 'revoked' }, true),
    );
    // Connects after the listeners are registered, so that no event arrives before there is a
    // handler for it.
    void userRealtimeChannel.connect(userId);
    return () => {
      userRealtimeChannel.off('conversationAccessChanged', conversationAccessChanged);
      userRealtimeChannel.off('conversationUpdated', conversationUpdated);
      userRealtimeChannel.off('projectAccessChanged', projectChanged);
      userRealtimeChannel.off('reconcileRequired', reconcileRequired);
      endLeft();
      userRealtimeChannel.disconnect();
    };
  }, [reconciliation, userId]);
  // The user id is unchanged after a recovery, so the effect above doesn't run again and the
  // connection is requested here. The listeners are still registered and aren't added twice.
  useOnAuthRecovered(() => {
    if (userId) void userRealtimeChannel.connect(userId);
  });
}
