/*
 * Loads the metadata of the open conversation and gives it, together with the project's location,
 * to the provider that refreshes the Git context. Updates from that provider come back through
 * `applyUpdate`, which merges them into the conversation and then tells the parent.
 */
import type { ReactNode } from 'react';
import { GitContextRefreshProvider } from '../changes/git-context/git-context-provider';
import { useConversationMetadata } from '../conversation/records/use-conversation-metadata';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ProjectSurface } from '../services/placement/project-surface';

interface OpenCheckoutProps {
  conversationId: string | null;
  projectSurface: ProjectSurface;
  onConversationUpdated(): void;
  children: ReactNode;
}

/** Provides the state of the open chat's checkout to the whole window. */
export function ActiveCheckoutProvider({
  conversationId,
  projectSurface,
  onConversationUpdated,
  children,
}: OpenCheckoutProps) {
  const { conversation, setConversation } = useConversationMetadata(conversationId);

  /** Applies only the metadata and the folder from the response, because its other fields may be outdated. */
  const applyUpdate = ({ id, metadata, host_runtime: newHost }: Conversation) => {
    // A response may arrive after the user has opened another chat, whose data it must not change.
    if (!conversation || id !== conversation.id) return;
    if (JSON.stringify(metadata) === JSON.stringify(conversation.metadata)) return;
    // Merges into the newest state, which may have changed since this render.
    setConversation((current) => {
      if (!current) return current;
      const { host_runtime: host } = current;
      // The folder is replaced if both sides have a host. Otherwise the current value stays, even
      // if it is missing.
      const host_runtime =
        host && newHost ? { ...host, workspace_path: newHost.workspace_path } : host;
      return { ...current, metadata, host_runtime };
    });
    onConversationUpdated();
  };

  return (
    <GitContextRefreshProvider
      enabled={projectSurface.canUseProjectSurfaceActions}
      conversation={conversation}
      projectPath={projectSurface.projectPath ?? null}
      remoteConversationId={projectSurface.remoteConversationId ?? null}
      onConversationUpdated={applyUpdate}
    >
      {children}
    </GitContextRefreshProvider>
  );
}
