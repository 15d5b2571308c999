import { createFence } from '../../../../../base/common/fence';
import { isRecord } from '../../../../../base/common/is-record';
import { nonEmptyText } from '../../../../../base/common/non-empty-text';
import { isProjectId } from '../../../../../base/common/vostrel-git-addresses';
import {
  findCheckoutProblem,
  hasGitEntry,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { SourceStorageProvider } from '../../contract/custody';
import type { GitIdentity } from '../publishing/commit';
import { releaseManagedRemote } from '../publishing/managed-remote';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import type { ProjectConversationCalls } from '../workspace/git-context';
import { listWorktrees } from '../workspace/worktrees/branches';
import type { ForgeCustodyService } from './custody-service';

export interface ProjectBackupOptions {
  service: Pick<ForgeCustodyService, 'requestBackup' | 'savedChats' | 'isAtRest'>;
  authorizeProjectRoot: AuthorizeProjectRoot;
  getProjectRootGeneration: () => number;
  /** Returns null if the cloud service doesn't respond. */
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
  const listed = new Set((await listWorktrees(projectPath)).map(({ path }) => path));
  return new Map(
    conversations.flatMap(({ id = '', metadata }) => {
      const { mode, resolved_project_path: folder = '' } = metadata?.git ?? {};
      const isHere =
        mode === 'worktree' && listed.has(folder) && !findCheckoutProblem(folder, true);
      return isHere && /^[\w-]+$/.test(id) ? [[id, folder] as const] : [];
    }),
  );
}

/** Decides which folders of a project are backed up, and when. */
export class ProjectBackups {
  constructor(private readonly options: ProjectBackupOptions) {}

  async requested(request: unknown): Promise<{ success: boolean }> {
    const { projectId, projectPath, conversationId } = isRecord(request) ? request : {};
    const folder = nonEmptyText(projectPath);
    if (!isProjectId(projectId) || !folder) return { success: false };
    return { success: await this.backUp(projectId, folder, conversationId) };
  }

  /**
   * Removes the address and credentials of Vostrel Git from the folders of a project that was removed. Never throws.
   */
  projectLost = async (projectId: string, folders: readonly string[]): Promise<void> => {
    // Waits for a running backup, which would write the settings again.
    await this.options.service.isAtRest(projectId);
    // The worktrees of a repository share these settings, so any folder that still exists is enough.
    for (const folder of folders.filter(hasGitEntry)) {
      await withProjectGitLock(folder, () => releaseManagedRemote(folder, projectId)).catch(
        (error) => console.error(`[custody] ${folder} keeps its git settings:`, error),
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
      const calls = getConversations();
      const projectId = (await calls.fetchConversationForPromptContext(conversationId))?.project_id;
      if (!isProjectId(projectId)) return;
      const path = (await readProjectSource(projectId))?.path;
      if (!path) return;
      // The first backup of a project is requested by the window, and may still be running.
      await service.isAtRest(projectId);
      const isBackedUp = ['config', '--bool', '--get', 'vostrel.managed'];
      if ((await runGit(isBackedUp, path).catch(returnOnGitError(''))) !== 'true') return;
      await this.backUp(projectId, path, conversationId);
      // Waits for this backup, which may have been postponed because another one was already running.
      await service.isAtRest(projectId);
    } catch (error) {
      console.error(`[custody] the work of ${conversationId} could not be backed up:`, error);
    }
  }

  /**
   * Requests a backup, unless the folder doesn't belong to the account or the project is stored on GitHub. If the cloud
   * service doesn't respond, the backup is still requested, so that it fails visibly and is retried.
   */
  private async backUp(
    projectId: string,
    projectPath: string,
    conversationId: unknown,
  ): Promise<boolean> {
    const { authorizeProjectRoot, getProjectRootGeneration, readProjectSource } = this.options;
    const isCurrent = createFence(getProjectRootGeneration);
    if (!(await authorizeProjectRoot(projectPath)) || !isCurrent()) return false;
    const source = await readProjectSource(projectId).catch(() => null);
    if (source?.provider === 'github' || !isCurrent()) return false;
    await this.options.service.requestBackup({
      projectId,
      projectPath,
      identity: CHECKPOINT_IDENTITY,
      isCurrent,
      findChats: async () =>
        findWorktrees(projectPath, await this.findNews(projectId, conversationId)),
    });
    return true;
  }

  /** Returns this conversation, and all others that have changed since their last backup. */
  private async findNews(
    projectId: string,
    conversationId: unknown,
  ): Promise<ConversationRecord[]> {
    const { getConversations, service } = this.options;
    const saved = await service.savedChats(projectId);
    const all = await getConversations().fetchConversationsOfProject(projectId);
    return all.filter(({ id = '', updated_at }) => {
      const isSaved = (saved.get(id) ?? 0) > Date.parse(String(updated_at));
      return id === conversationId || !isSaved;
    });
  }
}
