import { createFence } from '../../../../../base/common/fence';
import { isRecord } from '../../../../../base/common/is-record';
import { getTextOrNull } from '../../../../../base/common/non-empty-text';
import { isProjectId } from '../../../../../base/common/vostrel-git-addresses';
import {
  findReasonCheckoutIsUnusable,
  hasGitEntry,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { SourceStorageProvider } from '../../contract/custody';
import type { GitIdentity } from '../publishing/commit';
import { removeVostrelGitRemote } from '../publishing/managed-remote';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import type { ProjectConversationCalls } from '../workspace/git-context';
import { listWorktrees } from '../workspace/worktrees/branches';
import type { ForgeCustodyService } from './custody-service';

export interface ProjectBackupOptions {
  service: Pick<ForgeCustodyService, 'requestBackup' | 'savedChats' | 'isAtRest'>;
  authorizeProjectRoot: AuthorizeProjectRoot;
  getProjectRootGeneration: () => number;
  readProjectSource: (
    projectId: string,
  ) => Promise<{ provider: SourceStorageProvider | null; path: string | null } | null>;
  getConversations: () => Pick<
    ProjectConversationCalls,
    'fetchConversationForPromptContext' | 'fetchConversationsOfProject'
  >;
}

const CHECKPOINT_IDENTITY: GitIdentity = {
  name: 'Vostrel Checkpoint',
  email: 'checkpoint@vostrel.invalid',
};

/** Returns the conversations' worktrees by conversation ID, except those that are missing or on other computers. */
async function findWorktrees(
  projectPath: string,
  conversations: readonly ConversationRecord[],
): Promise<Map<string, string>> {
  const listedWorktrees = await listWorktrees(projectPath);
  const paths = new Set(listedWorktrees.map(({ path }) => path));
  const worktrees = new Map<string, string>();
  for (const { id = '', metadata } of conversations) {
    const { mode, resolved_project_path: folder = '' } = metadata?.git ?? {};
    const isHere =
      mode === 'worktree' && paths.has(folder) && !findReasonCheckoutIsUnusable(folder, true);
    const isValidId = /^[\w-]+$/.test(id);
    if (isHere && isValidId) worktrees.set(id, folder);
  }
  return worktrees;
}

/** Decides which folders of a project are backed up, and when. */
export class ProjectBackups {
  constructor(private readonly options: ProjectBackupOptions) {}

  async requested(request: unknown): Promise<{ success: boolean }> {
    const { projectId, projectPath, conversationId } = isRecord(request) ? request : {};
    const folder = getTextOrNull(projectPath);
    if (!isProjectId(projectId) || !folder) return { success: false };
    return { success: await this.backUp(projectId, folder, conversationId) };
  }

  /**
   * Removes the address and credentials of Vostrel Git from the folders of a project that was removed. Never throws.
   */
  projectLost = async (projectId: string, folders: readonly string[]): Promise<void> => {
    // Waits for a running backup, which would otherwise restore the removed settings.
    await this.options.service.isAtRest(projectId);
    // Skips deleted folders. One remaining folder is enough, because a repository shares its settings with all its
    // worktrees.
    for (const folder of folders.filter(hasGitEntry)) {
      await withProjectGitLock(folder, () => removeVostrelGitRemote(folder, projectId)).catch(
        (error) =>
          console.error(`[custody] the git settings of ${folder} could not be removed:`, error),
      );
    }
  };

  /**
   * Backs up the work of a chat whose agent has finished its turn, even if the chat isn't open. Waits until the work is
   * saved, and never throws.
   */
  async turnEnded(conversationId: string): Promise<void> {
    try {
      const { getConversations, readProjectSource, service } = this.options;
      const conversation =
        await getConversations().fetchConversationForPromptContext(conversationId);
      const projectId = conversation?.project_id;
      if (!isProjectId(projectId)) return;
      const project = await readProjectSource(projectId);
      const path = project?.path;
      if (!path) return;
      // Waits for the project's first backup, which the window has requested.
      await service.isAtRest(projectId);
      const readIsManaged = runGit(['config', '--bool', '--get', 'vostrel.managed'], path);
      const isManaged = await readIsManaged.catch(returnOnGitError(''));
      if (isManaged !== 'true') return;
      await this.backUp(projectId, path, conversationId);
      // Waits until the requested backup has ended. It may have been postponed because another one was running.
      await service.isAtRest(projectId);
    } catch (error) {
      console.error(`[custody] the work of ${conversationId} could not be backed up:`, error);
    }
  }

  /**
   * Requests a backup, unless the folder doesn't belong to the account or the project is stored on GitHub. If the cloud
   * service doesn't respond, it is unknown where the project is stored. The backup is then requested anyway, so that it
   * fails visibly and is retried.
   */
  private async backUp(
    projectId: string,
    projectPath: string,
    conversationId: unknown,
  ): Promise<boolean> {
    const { authorizeProjectRoot, getProjectRootGeneration, readProjectSource } = this.options;
    const isCurrent = createFence(getProjectRootGeneration);
    const isAuthorized = await authorizeProjectRoot(projectPath);
    if (!isAuthorized || !isCurrent()) return false;
    const source = await readProjectSource(projectId).catch(() => null);
    if (source?.provider === 'github' || !isCurrent()) return false;
    await this.options.service.requestBackup({
      projectId,
      projectPath,
      identity: CHECKPOINT_IDENTITY,
      isCurrent,
      findChats: async () =>
        findWorktrees(projectPath, await this.findChangedChats(projectId, conversationId)),
    });
    return true;
  }

  /** Returns the given conversation, and all others that have changed since their last backup. */
  private async findChangedChats(
    projectId: string,
    conversationId: unknown,
  ): Promise<ConversationRecord[]> {
    const { getConversations, service } = this.options;
    const backupTimes = await service.savedChats(projectId);
    const conversations = await getConversations().fetchConversationsOfProject(projectId);
    return conversations.filter(({ id = '', updated_at }) => {
      const backupTime = backupTimes.get(id) ?? 0;
      const isBackedUp = backupTime > Date.parse(String(updated_at));
      return id === conversationId || !isBackedUp;
    });
  }
}
