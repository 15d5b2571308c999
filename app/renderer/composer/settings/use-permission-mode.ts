import { useMemo } from 'react';
import type { PermissionMode } from '../../../shared/permission-mode';
import { cloudApi } from '../../services/cloud/cloud-api';
import { getAgentRuntimeApi } from '../../services/platform/main-process';
import {
  parsePermissionMode,
  readStoredPermissionMode,
  storePermissionMode,
} from '../../services/stored-permission-mode';
import { type ChatSettingPage, useChatSetting } from './use-chat-setting';

async function updateLivePermissionMode(conversationId: string, permissionMode: PermissionMode) {
  const response = await getAgentRuntimeApi()?.sidecar.updatePermissionMode?.({
    conversationId,
    permissionMode,
  });
  if (response?.success === false) {
    throw new Error(response.error || 'Failed to update live permission mode');
  }
}

/** Manages what the agent of a chat may do without asking. */
export function usePermissionMode(page: ChatSettingPage & { projectId: string | null }) {
  const { projectId } = page;
  const defaultForNewChats = useMemo(() => readStoredPermissionMode(projectId), [projectId]);
  const keep = (mode: PermissionMode) => storePermissionMode(mode, projectId);
  const { conversation, setConversation } = page;
  const { value, isSaving, choose } = useChatSetting<PermissionMode>({
    ...page,
    stored: conversation ? parsePermissionMode(conversation.permission_mode) : defaultForNewChats,
    saveAsDefaultForNewChats: keep,
    async save(conversationId, mode, before) {
      // Updates the running agent first, so that it never has more permissions than the chat shows.
      await updateLivePermissionMode(conversationId, mode);
      try {
        const { permission_mode } = await cloudApi.updateConversation(conversationId, {
          permission_mode: mode,
        });
        setConversation((current) => current && { ...current, permission_mode });
        keep(parsePermissionMode(permission_mode));
      } catch (error) {
        updateLivePermissionMode(conversationId, before).catch((failure) =>
          console.error('Failed to roll back live permission mode', failure),
        );
        throw error;
      }
    },
    defaultErrorMessage: 'Failed to save permissions mode. The previous value was restored.',
  });
  const handlePermissionModeChange = async (mode: PermissionMode) => {
    // `choose` does nothing if the mode is already selected. But selecting it again must still revoke permanently
    // granted permissions, so do that here.
    if (conversation && mode === value) {
      await updateLivePermissionMode(conversation.id, mode).catch(() => {});
    }
    return choose(mode);
  };
  return {
    permissionMode: value,
    isPermissionModeSaving: isSaving,
    handlePermissionModeChange,
  };
}
