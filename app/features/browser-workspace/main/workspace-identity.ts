import { hasText } from '../../../../base/common/non-empty-text';
import { canonicalPathIdentity } from '../../../../base/node/canonical-path';
import type { ConversationWorkspaceRequest } from '../contract/browser-workspace';

export interface WorkspaceIdentity {
  /** No two workspaces have the same. */
  workspaceKey: string;
  /** As the file system names it: git and dev servers need it so. */
  canonicalProjectPath: string | null;
  degraded: boolean;
}

/** One folder has one workspace, however its path is written; who has no folder has one of his own. */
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
