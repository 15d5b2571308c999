import { existsSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { getWorktreesFolder, hasGitEntry, runGit } from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import type { ConversationGitMetadata } from '../../contract/git-context';
import type { ConversationFolders } from '../workspace/conversation-folders';
import type { ProjectConversationCalls } from '../workspace/git-context';
import { repairSubmoduleLinks } from '../workspace/worktrees/carry-changes';

export interface ProjectChats {
  conversations: ProjectConversationCalls;
  folders: Pick<ConversationFolders, 'forget'>;
}

interface MovedProject {
  projectId: string;
  deviceId: string;
  to: string;
}

/**
 * Returns the current folder of a chat after its project folder was moved from `from` to `to`. The chat's worktree may
 * have been moved too, may still be at its old place, or may no longer exist.
 */
function findMovedFolder(path: string, from: string, to: string): string {
  if (path === from) return to;
  const possiblePaths = [
    path,
    join(to, relative(from, path)),
    join(getWorktreesFolder(to), basename(path)),
  ];
  return possiblePaths.find((possiblePath) => existsSync(possiblePath)) ?? path;
}

function updateBinding(git: ConversationGitMetadata, to: string): ConversationGitMetadata {
  const { worktree_path, repo_root, resolved_project_path } = git;
  return {
    ...git,
    repo_root: to,
    resolved_project_path: findMovedFolder(resolved_project_path, repo_root, to),
    worktree_path: worktree_path && findMovedFolder(worktree_path, repo_root, to),
    updated_at: new Date().toISOString(),
  };
}

/**
 * Repairs the links between the moved repository and its worktrees. These links contain absolute paths, which have
 * become invalid.
 */
async function reconnectWorktrees(projectFolder: string, worktrees: readonly string[]) {
  const warn = (error: unknown) =>
    console.warn('Some worktrees could not be reconnected to the moved project:', error);
  await runGit(['worktree', 'repair', ...worktrees], projectFolder).catch(warn);
  for (const worktree of worktrees) {
    await repairSubmoduleLinks(projectFolder, worktree).catch(warn);
  }
}

/**
 * Updates the chats of a project whose folder was renamed or moved, so that they continue in the new folder. If this
 * fails midway, the next call updates the remaining chats.
 */
export async function updateChatsOfMovedProject(
  { projectId, deviceId, to }: MovedProject,
  { conversations, folders }: ProjectChats,
): Promise<void> {
  const chats = await conversations.fetchConversationsOfProject(projectId);
  const movedChats: { id: string; git: ConversationGitMetadata }[] = [];
  for (const { id, metadata, host_runtime } of chats) {
    if (!id || host_runtime?.device_id !== deviceId) continue;
    folders.forget(id);
    const git = metadata?.git;
    // Only update chats whose project folder no longer exists at its old path. The others are already up to date, for
    // example from an earlier call.
    if (git && !isFolder(git.repo_root)) movedChats.push({ id, git: updateBinding(git, to) });
  }

  if (hasGitEntry(to)) {
    const worktrees = movedChats
      .map(({ git }) => git.worktree_path)
      .filter((path) => typeof path === 'string')
      .filter((path) => path && existsSync(path));
    await reconnectWorktrees(to, worktrees);
  }
  for (const { id, git } of movedChats) {
    await conversations.updateConversationGitMetadata(id, { metadata: { git } });
  }
}
