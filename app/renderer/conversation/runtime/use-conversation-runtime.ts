/*
 * Combines the local runtime connection, the handoff and the cloud record of a conversation into
 * one memoized value. The callbacks read their inputs through `latest()`, so they see current
 * values without being recreated when an input changes. Asynchronous work notes the conversation
 * ID before it waits and compares it with `activeConversationIdRef` afterwards, so that a late
 * answer doesn't change a chat opened since. The two sources also keep each other current: a
 * changed placement refreshes the handoff status, and a changed handoff stage refreshes the
 * conversation record.
 */
import { useQueryClient } from '@tanstack/react-query';
import { type RefObject, useCallback, useEffect, useMemo, useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isNoResponseError } from '../../services/cloud/errors/failure-text';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { HOST_UNAVAILABLE_EVENT } from '../../services/cloud/host-operations/run-host-operation';
import { isCollaboratorConversation } from '../../services/placement/conversation-placement';
import { fetchConversationMetadataQuery } from '../records/conversation-metadata';
import type { ConversationRuntimeAccess } from './chat-runtime-access';
import { getAgentRuntimeStatus } from './runtime-placement';
import { useLocalRuntimeConnection } from './use-local-runtime-connection';
import { useOnChangeWithinConversation } from './use-on-value-change';
import { useRuntimeHandoff } from './use-runtime-handoff';
import { useTransitioningConversationPolling } from './use-transitioning-conversation-polling';

interface ConversationRuntimeInputs {
  conversation: Conversation | null;
  viewerId: string | null;
  /** The session ID of the agent runtime on this computer. */
  sessionId: string | null;
  /** The chat's folder on this computer. */
  projectPath: string | null;
  /** The ID of the open conversation. In a new chat, it is set before the page's URL contains it. */
  activeConversationIdRef: RefObject<string | null>;
  setConversation(conversation: Conversation): void;
  onConversationUpdated(conversation: Conversation): void;
  onError(message: string | null): void;
  reloadProjection(): Promise<void>;
}

interface ConversationRuntime extends ConversationRuntimeAccess {
  runsOnThisDevice: boolean;
  /** Reports whether a workspace is being prepared for the first prompt. */
  onWorkspaceProvisioningStateChange(isProvisioning: boolean): void;
  reloadRuntimeContext(): Promise<void>;
  /** Where the conversation runs, and whether that place is available. */
  access: ConversationRuntimeAccess;
}

/**
 * Because of `||`, an empty message also gives the fallback, as does a thrown null or a thrown
 * value without a message.
 */
const messageOf = (error: unknown, fallback: string) =>
  (error as Error | null)?.message || fallback;

/**
 * Returns where the conversation of a chat page runs and whether that place is available, with functions to make it
 * available.
 */
export function useConversationRuntime(inputs: ConversationRuntimeInputs): ConversationRuntime {
  const { conversation, viewerId } = inputs;
  const client = useQueryClient();
  const latest = useLatest(inputs);
  const runtimeAvailability = useLocalRuntimeConnection(inputs.sessionId);
  const [isRefreshingHostRuntime, setRefreshing] = useState(false);
  const [isProvisioningWorkspace, setProvisioning] = useState(false);
  useTransitioningConversationPolling(conversation);
  const runtimeHandoff = useRuntimeHandoff(conversation?.id ?? null, {
    projectPath: inputs.projectPath,
    viewOnly: isCollaboratorConversation(conversation, viewerId),
    continueInCloudEnabled: false,
  });
  // Reads the ref at the moment of the call, so the answer is still right after an `await`, when a
  // captured ID could be out of date.
  const isActive = useCallback(
    (id: string) => latest().activeConversationIdRef.current === id,
    [latest],
  );
  // Takes over a conversation that arrived from outside the normal loading path. Both the page and
  // the owner of the conversation must be told, or they would show different states.
  const adopt = useCallback(
    (fresh: Conversation) => {
      if (!isActive(fresh.id)) return;
      latest().setConversation(fresh);
      latest().onConversationUpdated(fresh);
    },
    [isActive, latest],
  );

  // The event is sent to the whole window and may concern a chat that isn't open, so `adopt`
  // filters it by ID. An event without a conversation is ignored.
  useEffect(() => {
    const onUnavailable = (event: Event) => {
      const { conversation: fresh } = (event as CustomEvent<{ conversation?: Conversation }>)
        .detail;
      if (fresh) adopt(fresh);
    };
    window.addEventListener(HOST_UNAVAILABLE_EVENT, onUnavailable);
    return () => window.removeEventListener(HOST_UNAVAILABLE_EVENT, onUnavailable);
  }, [adopt]);

  // Fetches the record again and hands it to `onConversationUpdated`. The ID comes from the ref
  // and not from `conversation`, because the ref is set early in a new chat. Without an ID,
  // nothing happens and the refreshing flag stays untouched.
  const refreshHostRuntime = useCallback(async () => {
    const id = latest().activeConversationIdRef.current;
    if (!id) return;
    setRefreshing(true);
    try {
      const fresh = await fetchConversationMetadataQuery(client, id, { revalidate: true });
      if (isActive(id)) latest().onConversationUpdated(fresh);
    } catch (error) {
      // Shows no error if the service hasn't responded, because another message already says that.
      if (isActive(id) && !isNoResponseError(error)) {
        latest().onError(messageOf(error, 'Failed to refresh host availability.'));
      }
    } finally {
      // Runs even if another chat is open by now. The flag belongs to the hook and not to one
      // conversation, so a check with `isActive` could leave it true.
      setRefreshing(false);
    }
  }, [client, isActive, latest]);

  const retryWorkspaceProvisioning = useCallback(async () => {
    const id = latest().activeConversationIdRef.current;
    if (!id) return;
    // Drops messages for a chat that is no longer open. Null removes the earlier message, such as
    // "Preparing workspace..." after a success.
    const report = (message: string | null) => isActive(id) && latest().onError(message);
    setProvisioning(true);
    report('Preparing workspace...');
    try {
      const response = await hostOperationClient.provisionOwnerHostedWorkspace(id);
      // Reads the conversation only if the response doesn't contain it. A failed read becomes
      // null, so that it can't reach the outer `catch` and hide the actual result of the
      // provisioning.
      const fresh = response.conversation ?? (await cloudApi.getConversation(id).catch(() => null));
      if (fresh) adopt(fresh);
      report(
        response.success ? null : response.error || 'The host could not prepare the workspace.',
      );
    } catch (error) {
      report(messageOf(error, 'The host could not prepare the workspace.'));
    } finally {
      setProvisioning(false);
    }
  }, [adopt, isActive, latest]);

  // Both reloads run at the same time. A failed fetch in `refreshHostRuntime` is handled there,
  // but a failed `reloadProjection` rejects the returned promise.
  const reloadRuntimeContext = useCallback(async () => {
    await Promise.all([latest().reloadProjection(), refreshHostRuntime()]);
  }, [latest, refreshHostRuntime]);

  const { phase, runtimeConnected, refreshStatus } = runtimeHandoff;
  useOnChangeWithinConversation(
    conversation?.id,
    conversation?.runtime_access?.placement ?? null,
    refreshStatus,
  );
  // The hook compares a single value, so phase and connection are joined into one string. If the
  // phase stays the same and `runtimeConnected` goes from true to false, the string still changes
  // and the record is refreshed. A null phase stays null and counts as not known yet.
  const stage = phase && `${phase} ${runtimeConnected}`;
  useOnChangeWithinConversation(conversation?.id, stage, () => refreshHostRuntime());

  const latestHandoff = useLatest(runtimeHandoff);
  // Reloads only after the wake-up has finished, and only if the same chat is still open. If the
  // wake-up fails, the reload is skipped and the promise rejects.
  const wakeAgent = useCallback(async () => {
    const id = latest().activeConversationIdRef.current;
    await latestHandoff().wakeAgent();
    if (id && isActive(id)) await reloadRuntimeContext();
  }, [isActive, latest, latestHandoff, reloadRuntimeContext]);

  return useMemo(() => {
    const access: ConversationRuntimeAccess = {
      ...getAgentRuntimeStatus(conversation, viewerId, runtimeHandoff, isProvisioningWorkspace),
      runtimeAvailability,
      runtimeHandoff,
      isProvisioningWorkspace,
      isRefreshingHostRuntime,
      // These wrappers discard the promises, so callers can't wait for the result.
      // `reloadRuntimeContext` below is returned as it is and can be awaited.
      refreshHostRuntime: () => void refreshHostRuntime(),
      retryWorkspaceProvisioning: () => void retryWorkspaceProvisioning(),
      wakeAgent: () => void wakeAgent(),
    };
    return {
      ...access,
      access,
      runsOnThisDevice: !access.usesRemoteExecution,
      onWorkspaceProvisioningStateChange: setProvisioning,
      reloadRuntimeContext,
    };
  }, [
    conversation,
    viewerId,
    runtimeAvailability,
    runtimeHandoff,
    isProvisioningWorkspace,
    isRefreshingHostRuntime,
    refreshHostRuntime,
    retryWorkspaceProvisioning,
    wakeAgent,
    reloadRuntimeContext,
  ]);
}
