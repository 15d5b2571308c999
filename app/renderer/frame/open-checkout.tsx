import type { ReactNode } from 'react';
import { GitContextRefreshProvider } from '../changes/git-context/git-context-provider';
import { useConversationMetadata } from '../conversation/records/use-conversation-metadata';
import type { ProjectSurface } from '../services/placement/project-surface';

interface OpenCheckoutProps {
  conversationId: string | null;
  projectSurface: ProjectSurface;
  onConversationUpdated(): void;
  children: ReactNode;
}

/** Follows the checkout of the open chat, for all that the window shows of it. */
export function OpenCheckout({
  conversationId,
  projectSurface,
  onConversationUpdated,
  children,
}: OpenCheckoutProps) {
  const { conversation, setConversation } = useConversationMetadata(conversationId);
  return (
    <GitContextRefreshProvider
      enabled={projectSurface.canUseProjectSurfaceActions}
      conversation={conversation}
      projectPath={projectSurface.projectPath ?? null}
      remoteConversationId={projectSurface.remoteConversationId ?? null}
      onConversationUpdated={({ id, metadata, host_runtime: told }) => {
        if (id !== conversation?.id) return;
        if (JSON.stringify(metadata) === JSON.stringify(conversation.metadata)) return;
        // All else of the record may have changed since it was read.
        setConversation((held) => {
          const host = held?.host_runtime;
          // The agent's first change gave the chat a folder of its own: its files are there now.
          const host_runtime =
            host && told ? { ...host, workspace_path: told.workspace_path } : host;
          return held && { ...held, metadata, host_runtime };
        });
        onConversationUpdated();
      }}
    >
      {children}
    </GitContextRefreshProvider>
  );
}
