import { useMemo } from 'react';
import type {
  CommittedDiffFacts,
  GitDiffFileEntry,
  GitDiffFileStatus,
  GitDiffFileText,
  GitDiffMode,
  GitDiffText,
  GitRevertMode,
} from '../../../features/project-source/contract/diffs';
import type {
  GitActionRequest,
  GitActionView,
  UncommittedFilesToConfirm,
  UserFilesToConfirm,
} from '../../../features/project-source/contract/git-actions';
import type { PullRequestInfo } from '../../../features/project-source/contract/pull-requests';
import type { IpcResult } from '../../../shared/ipc-result';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { usePlatform } from '../../services/platform/platform-provider';
import type { PlatformService } from '../../services/platform/platform-service';

export interface ChangeList extends CommittedDiffFacts {
  files: GitDiffFileEntry[];
  /** An opaque string that changes whenever the list of changes does. */
  version?: string;
  /**
   * The staged changes. Every response for unstaged changes contains them, unless it comes from a computer with an
   * older version of Vostrel.
   */
  staged?: ChangeList;
}

/**
 * An update of the git actions that are possible in a checkout. If the data of the chat has also changed,
 * `conversation` contains the current data.
 */
export interface ActionViewUpdate {
  snapshot?: Partial<GitActionView> | null;
  conversation?: Conversation | null;
}

export type ActionViewAnswer = ActionViewUpdate & {
  success: boolean;
  error?: string;
  code?: string;
  retryable?: boolean;
};

type ActionRequest = Omit<
  GitActionRequest,
  'conversationId' | 'projectPath' | 'remoteConversationId'
> & { conversationTitle: string | null };

type ActionAnswer = ActionViewUpdate &
  UserFilesToConfirm &
  UncommittedFilesToConfirm & {
    success: boolean;
    message?: string;
    hasMoreToDo?: boolean;
    hasCommitted?: boolean;
    error?: string;
    code?: string;
    pr?: PullRequestInfo;
  };

type Unsubscribe = () => void;

/** Where the files of a checkout are: in a folder on this computer, or on another computer. */
export interface CheckoutLocation {
  projectPath: string | null;
  /**
   * The chat's ID if the chat works on another computer, and null otherwise. If the ID is set, `projectPath` is
   * ignored.
   */
  remoteConversationId: string | null;
  /** The path of a worktree on the remote computer. By default, the worktree in which the chat works. */
  workspacePath?: string | null;
  /** The ID of the chat that the checkout belongs to. */
  conversationId?: string | null;
}

/** Reads and changes the files and the git state of a checkout, on this computer or another one. */
export interface ChangeSource {
  /** Identifies the checkout. */
  readonly key: string;
  readonly isRemote: boolean;
  readDiff(mode: GitDiffMode): Promise<IpcResult<GitDiffText>>;
  readList(mode: GitDiffMode): Promise<IpcResult<ChangeList>>;
  readFile(path: string, mode: GitDiffMode, oldPath?: string): Promise<IpcResult<GitDiffFileText>>;
  readStatus(
    path: string,
    mode: GitDiffMode,
  ): Promise<IpcResult<Omit<GitDiffFileStatus, 'status'> & { status?: string }>>;
  stage(path: string): Promise<{ success: boolean; error?: string }>;
  revert(path: string, mode: GitRevertMode): Promise<{ success: boolean; error?: string }>;
  /** Reads which git actions are possible now, without using a cached result. */
  readActionView(): Promise<ActionViewAnswer>;
  runAction(request: ActionRequest): Promise<ActionAnswer>;
  watch?(onChange: (path: string | null) => void): Promise<Unsubscribe>;
  followActionView?(onNews: (update: ActionViewUpdate) => void): Promise<Unsubscribe>;
}

function createLocalSource(
  platform: PlatformService,
  projectPath: string,
  conversationId: string | null,
): ChangeSource {
  const view = { conversationId, projectPath, remoteConversationId: null };
  return {
    key: `local:${projectPath}`,
    isRemote: false,
    readDiff: (mode) => platform.getGitDiff(projectPath, mode),
    readList: (mode) => platform.getGitDiffList(projectPath, mode),
    readFile: (path, mode, oldPath) => platform.getGitDiffFile(projectPath, path, mode, oldPath),
    readStatus: (path, mode) => platform.getGitDiffStatus(projectPath, path, mode),
    stage: (path) => platform.stageFile(projectPath, path),
    revert: (path, mode) => platform.revertFile(projectPath, path, mode),
    readActionView: () => platform.refreshGitActionView(view) as Promise<ActionViewAnswer>,
    runAction: ({ conversationTitle: _, ...request }) =>
      platform.runGitAction({ ...request, ...view }) as Promise<ActionAnswer>,
    watch: (onChange) => platform.watchProject(projectPath, ({ path }) => onChange(path)),
    followActionView: (onNews) =>
      platform.subscribeGitActionView(view, ({ conversation, ...snapshot }) =>
        onNews({ snapshot, conversation: conversation as Conversation | null }),
      ),
  };
}

function createHostSource(conversationId: string, workspacePath?: string): ChangeSource {
  const host = hostOperationClient;
  return {
    key: `remote:${conversationId}:${workspacePath ?? ''}`,
    isRemote: true,
    readDiff: (mode) => host.readGitDiff(conversationId, mode, workspacePath),
    readList: (mode) => host.readGitDiffList(conversationId, mode, workspacePath),
    readFile: (path, mode, oldPath) =>
      host.readGitDiffFile(conversationId, path, mode, workspacePath, oldPath),
    readStatus: (path, mode) => host.readGitDiffStatus(conversationId, path, mode),
    stage: (path) => host.stageFile(conversationId, path),
    revert: (path, mode) => host.revertFile(conversationId, path, mode),
    readActionView: () => host.readGitActionView(conversationId) as Promise<ActionViewAnswer>,
    runAction: (request) => host.runGitAction(conversationId, request) as Promise<ActionAnswer>,
  };
}

export function createChangeSource(
  platform: PlatformService,
  { projectPath, remoteConversationId, workspacePath, conversationId }: CheckoutLocation,
): ChangeSource | null {
  if (remoteConversationId)
    return createHostSource(remoteConversationId, workspacePath ?? undefined);
  return projectPath ? createLocalSource(platform, projectPath, conversationId ?? null) : null;
}

export function useChangeSource(checkoutLocation: CheckoutLocation): ChangeSource | null {
  const platform = usePlatform();
  const { projectPath, remoteConversationId, workspacePath, conversationId } = checkoutLocation;
  return useMemo(
    () =>
      createChangeSource(platform, {
        projectPath,
        remoteConversationId,
        workspacePath,
        conversationId,
      }),
    [platform, projectPath, remoteConversationId, workspacePath, conversationId],
  );
}
