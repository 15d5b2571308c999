import { createFence } from '../../../../../base/common/fence';
import { isProjectId } from '../../../../../base/common/forge-remote';
import { isRecord } from '../../../../../base/common/is-record';
import { nonEmptyText } from '../../../../../base/common/non-empty-text';
import { lossOfCheckout, runGit } from '../../../../../base/node/git';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { SourceStorageProvider } from '../../contract/custody';
import type { ProjectConversationCalls } from '../host-actions/coding-place';
import type { GitIdentity } from '../publishing/commit';
import type { AuthorizeProjectRoot } from '../roots/project-root-authorization';
import { listWorktrees } from '../workspace/worktrees/branches';
import type { ForgeCustodyService } from './custody-service';

export interface ProjectBackupOptions {
  service: Pick<ForgeCustodyService, 'requestBackup' | 'savedChats' | 'isAtRest'>;
  authorizeProjectRoot: AuthorizeProjectRoot;
  getProjectRootGeneration: () => number;
  /** Null while the cloud service does not answer. */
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

/** Their worktrees, by their ids; those of other computers and lost ones are left out. */
async function findWorktrees(
  projectPath: string,
  conversations: readonly ConversationRecord[],
): Promise<Map<string, string>> {
  const listed = new Set((await listWorktrees(projectPath)).map(({ path }) => path));
  return new Map(
    conversations.flatMap(({ id = '', metadata }) => {
      const { mode, resolved_project_path: folder = '' } = metadata?.git ?? {};
      const isHere = mode === 'worktree' && listed.has(folder) && !lossOfCheckout(folder, true);
      return isHere && /^[\w-]+$/.test(id) ? [[id, folder] as const] : [];
    }),
  );
}

/** Says which folders are to be saved, and when. */
export class ProjectBackups {
  constructor(private readonly options: ProjectBackupOptions) {}

  /** The project's folder, and each chat that has gone on since it was last saved. */
  async requested(request: unknown): Promise<{ success: boolean }> {
    const { projectId, projectPath, conversationId } = isRecord(request) ? request : {};
    const folder = nonEmptyText(projectPath);
    if (!isProjectId(projectId) || !folder) return { success: false };
    return this.backUp(projectId, folder, async () => {
      const saved = await this.options.service.savedChats(projectId);
      const all = await this.options.getConversations().fetchConversationsOfProject(projectId);
      return all.filter(
        ({ id = '', updated_at }) =>
          id === conversationId || !((saved.get(id) ?? 0) > Date.parse(String(updated_at))),
      );
    });
  }

  /** An agent's turn is over, also in a chat that nobody looks at. It never fails. */
  async turnEnded(conversationId: string): Promise<void> {
    try {
      const { getConversations, readProjectSource } = this.options;
      const conversation =
        await getConversations().fetchConversationForPromptContext(conversationId);
      const projectId = conversation?.project_id;
      const { path = null } =
        (isProjectId(projectId) && (await readProjectSource(projectId))) || {};
      if (!isProjectId(projectId) || !path || !conversation) return;
      // The first backup of a project is asked for where it is open, and may not have ended yet.
      await this.options.service.isAtRest(projectId);
      const isBackedUp = ['config', '--bool', '--get', 'vostrel.managed'];
      if ((await runGit(isBackedUp, path).catch(() => '')) !== 'true') return;
      await this.backUp(projectId, path, async () => [conversation]);
    } catch (error) {
      console.error(`[custody] the work of ${conversationId} could not be backed up:`, error);
    }
  }

  /**
   * Only for a folder of this account, and never for a project on GitHub. Where the cloud service does
   * not answer, the backup fails for all to see, and is tried again.
   */
  private async backUp(
    projectId: string,
    projectPath: string,
    findChats: () => Promise<ConversationRecord[]>,
  ): Promise<{ success: boolean }> {
    const { authorizeProjectRoot, getProjectRootGeneration, readProjectSource } = this.options;
    const isCurrent = createFence(getProjectRootGeneration);
    if (!(await authorizeProjectRoot(projectPath)) || !isCurrent()) return { success: false };
    const source = await readProjectSource(projectId).catch(() => null);
    if (source?.provider === 'github' || !isCurrent()) return { success: false };
    const identity = CHECKPOINT_IDENTITY;
    await this.options.service.requestBackup({
      ...{ projectId, projectPath, identity, isCurrent },
      findChats: async () => findWorktrees(projectPath, await findChats()),
    });
    return { success: true };
  }
}
