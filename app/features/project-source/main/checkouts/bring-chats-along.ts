import { existsSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { getWorktreesFolder, hasGitEntry, runGit } from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../contract/git-context';
import type { ConversationFolders } from '../workspace/conversation-folders';
import type { ProjectConversationCalls } from '../workspace/git-context';
import { rejoinSubmodules } from '../workspace/worktrees/carry-changes';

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
 * Returns the current folder of a chat after its project folder was moved from `from` to `to`. A worktree may have been
 * moved too, or stayed where it was, or no longer exist.
 */
function findMovedFolder(path: string, from: string, to: string): string {
  if (path === from) return to;
  const places = [
    path,
    join(to, relative(from, path)),
    join(getWorktreesFolder(to), basename(path)),
  ];
  return places.find((place) => existsSync(place)) ?? path;
}

function movedBinding(git: ConversationGitMetadata, to: string): ConversationGitMetadata {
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
 * Updates the chats of a project whose folder was renamed or moved, so that they continue in the new folder. If this
 * fails midway, the next call updates the remaining chats.
 */
export async function bringChatsAlong(
  moved: MovedProject,
  { conversations, folders }: ProjectChats,
): Promise<void> {
  const all = await conversations.fetchConversationsOfProject(moved.projectId);
  const here = all.filter(({ host_runtime }) => host_runtime?.device_id === moved.deviceId);
  for (const { id } of here) if (id) folders.forget(id);
  const bound = here.flatMap(({ id, metadata }: ConversationRecord) => {
    const git = metadata?.git;
    return id && git && !isFolder(git.repo_root) ? [{ id, git: movedBinding(git, moved.to) }] : [];
  });
  const worktrees = bound.flatMap(({ git: { worktree_path } }) =>
    worktree_path && existsSync(worktree_path) ? worktree_path : [],
  );
  if (hasGitEntry(moved.to)) {
    const warn = (error: unknown) =>
      console.warn('Not all worktrees could be joined to the moved project again:', error);
    await runGit(['worktree', 'repair', ...worktrees], moved.to).catch(warn);
    for (const worktree of worktrees) await rejoinSubmodules(moved.to, worktree).catch(warn);
  }
  for (const { id, git } of bound) {
    await conversations.updateConversationGitMetadata(id, { metadata: { git } });
  }
}
