import { hasText } from '../../../../base/common/non-empty-text';
import { canonicalPathIdentity } from '../../../../base/node/canonical-path';
import type { ConversationWorkspaceRequest } from '../contract/browser-workspace';

export interface WorkspaceIdentity {
  /** A unique key for the folder, or for the chat or project if there is no folder. */
  workspaceKey: string;
  /** The real path, because git and development servers require it. */
  canonicalProjectPath: string | null;
  degraded: boolean;
}

/**
 * Returns the identity of the workspace for a folder. Different spellings of the same path have the same identity. A
 * chat without a folder gets a workspace of its own.
 */
export function resolveBrowserWorkspaceKey({
  conversationId,
  projectId,
  projectPath,
}: Partial<ConversationWorkspaceRequest>): WorkspaceIdentity {
  if (hasText(projectPath)) {
    const { key, realPath, absolutePath, degraded } = canonicalPathIdentity(projectPath);
    return { workspaceKey: key, canonicalProjectPath: realPath ?? absolutePath, degraded };
  }
  const withoutFolder = { canonicalProjectPath: null, degraded: true };
  if (hasText(conversationId)) {
    return { workspaceKey: `conversation:${conversationId.trim()}`, ...withoutFolder };
  }
  if (hasText(projectId)) return { workspaceKey: `project:${projectId.trim()}`, ...withoutFolder };
  throw new Error('A projectId or conversationId is required when projectPath is unavailable.');
}
