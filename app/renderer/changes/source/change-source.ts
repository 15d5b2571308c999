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
  OwnFilesQuestion,
} from '../../../features/project-source/contract/git-actions';
import type { PullRequestInfo } from '../../../features/project-source/contract/pull-requests';
import type { IpcResult } from '../../../shared/ipc-result';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { usePlatform } from '../../services/platform/platform-provider';
import type { PlatformService } from '../../services/platform/platform-service';

export interface ChangeList extends CommittedDiffFacts {
  files: GitDiffFileEntry[];
  /** Another text whenever something in the list is another. */
  version?: string;
  /** Comes along with the unstaged changes, except from computers with an older version. */
  staged?: ChangeList;
}

/** What can be done with a checkout now, with the chat's record where that has changed. */
export interface ActionViewNews {
  snapshot?: Partial<GitActionView> | null;
  conversation?: Conversation | null;
}

export type ActionViewAnswer = ActionViewNews & {
  success: boolean;
  error?: string;
  code?: string;
  retryable?: boolean;
};

type ActionRequest = Omit<
  GitActionRequest,
  'conversationId' | 'projectPath' | 'remoteConversationId'
> & { conversationTitle: string | null };

type ActionAnswer = ActionViewNews &
  OwnFilesQuestion & {
    success: boolean;
    message?: string;
    hasMoreToDo?: boolean;
    error?: string;
    code?: string;
    pr?: PullRequestInfo;
  };

type Unsubscribe = () => void;

/** Where a chat's files are: in a folder of this computer, or with the chat's work on another. */
export interface CheckoutPlace {
  projectPath: string | null;
  /** Set when the work is done elsewhere: then the path says nothing here. */
  remoteConversationId: string | null;
  /** Of one of the other computer's worktrees; by default the one that the chat works in. */
  workspacePath?: string | null;
  /** The chat whose record goes with the checkout. */
  conversationId?: string | null;
}

/** All that the window asks of a checkout, wherever it is. */
export interface ChangeSource {
  /** Names the checkout. */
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
  /** Looks anew. */
  readActionView(): Promise<ActionViewAnswer>;
  runAction(request: ActionRequest): Promise<ActionAnswer>;
  /** Only this computer tells of changes by itself. */
  watch?(onChange: (path: string | null) => void): Promise<Unsubscribe>;
  followActionView?(onNews: (news: ActionViewNews) => void): Promise<Unsubscribe>;
}

function changesHere(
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

function changesOnHost(conversationId: string, workspacePath?: string): ChangeSource {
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

/** Null where no checkout is known. */
export function createChangeSource(
  platform: PlatformService,
  { projectPath, remoteConversationId, workspacePath, conversationId }: CheckoutPlace,
): ChangeSource | null {
  if (remoteConversationId) return changesOnHost(remoteConversationId, workspacePath ?? undefined);
  return projectPath ? changesHere(platform, projectPath, conversationId ?? null) : null;
}

/** The same source as long as the place is the same. */
export function useChangeSource(place: CheckoutPlace): ChangeSource | null {
  const platform = usePlatform();
  const { projectPath, remoteConversationId, workspacePath, conversationId } = place;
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
