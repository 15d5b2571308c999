/*
 * Lets an agent deploy the folder it works in, unless that would also publish work that belongs to
 * the user. A request enters through `execute`; `publish` then looks up the chat's project, asks
 * whether the push goes to GitHub, and has `describeOwnWork` search for a reason to refuse.
 * Reasons travel as plain strings, and an empty one means that the check passed. The injected
 * `publish` option runs last, once no reason was found. Refusals and noticed cancellations come
 * back as results with `success: false`, so that the agent can read why.
 */
import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PublishCurrentWorkspaceResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/publishing';
import type { ToolContext } from 'vostrel-sidecar-runtime/services/desktop-tool-bridge';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasGitEntry, isChatWorktree } from '../../../../../base/node/git';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { PublishWorkspaceResult } from '../../contract/publishing';
import { formatCommitSubjects } from '../publishing/commit-subjects';
import { hasExternalRemote } from '../publishing/external-remotes';
import { findFilesLeftUncommitted } from '../publishing/files-left-uncommitted';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import {
  createFailureIfUserRemovedCommits,
  findUserCommitsNeedingPushConsent,
  findUserFilesNeedingCommitConsent,
} from '../workspace/own-work/user-consent';
import { CANCELLED } from './deployment-request';

interface DeploymentToolOptions {
  /**
   * A null record and a record without a `project_id` are treated alike: the request is refused.
   */
  getConversation(conversationId: string, signal: AbortSignal): Promise<ConversationRecord | null>;
  /** Returns whether publishing would push to GitHub. */
  isSentToGitHub(projectId: string, projectPath: string): Promise<boolean>;
  publish(
    request: { projectId: string; projectPath: string },
    signal: AbortSignal,
  ): Promise<PublishWorkspaceResult>;
}

/**
 * The tool takes no parameters, because the folder and the chat come from the `ToolContext`. The
 * agent therefore can't name another folder to publish.
 */
export const createDeploymentToolDefinitions = () => [
  {
    name: 'publish_current_workspace',
    description:
      "Queue a fresh deployment of the current local workspace after code changes are complete. The desktop automatically commits and pushes the active worktree, merges it into the repository's main or master branch, and pushes the exact merged commit. Vostrel then builds that commit and starts the app at an address on this computer. Do not ask the user to merge or check out the deployment branch; report any structured conflict or dirty-worktree failure. The result arrives when the app is running (with its address), when the build has failed (with its output), or when the user has to enter missing values. A server must listen on the port in the environment variable PORT. Each version starts in a new folder, without the files of earlier versions. Save all data, including databases, in the folder named by DATA_DIR. If DATA_DIR is not set, as in previews, use a folder that is listed in .gitignore. Never ask for or handle production secrets.",
    owner: 'desktop' as const,
    capability: {
      type: 'deployment',
      version: 'v1',
      isolation_mode: 'desktop_owned' as const,
    },
    input_schema: { type: 'object', properties: {} },
  },
];

/**
 * Fills every other field with an empty string, so a refusal has the same shape as a success and
 * the reason is in `errorMessage`.
 */
const refuse = (errorMessage: string): PublishCurrentWorkspaceResult => ({
  success: false,
  deploymentId: '',
  status: '',
  notice: '',
  errorMessage,
});

/**
 * Limits the file names in two of the refusals: with 11 files, the first 8 are named.
 */
const MAX_NAMES = 8;
const USER_CAN_PUBLISH = 'Only the user can publish this work, with the “Publish” button.';

/**
 * Returns why an agent must not publish to GitHub, or an empty string if it may. Publishing is blocked if it would also
 * push the user's own commits or uncommitted changes.
 */
async function findReasonNotToPushToGitHub(workspace: string): Promise<string> {
  // The caller gets here only if the push goes to GitHub, so the answer is fixed and no remote has
  // to be inspected.
  const isSentToExternalHost = async () => true;
  const userCommits = await findUserCommitsNeedingPushConsent(workspace, isSentToExternalHost);
  const { commits } = userCommits;
  // This comes before the count below, so that removed commits lead to a refusal even if `commits`
  // is empty.
  const refusal = createFailureIfUserRemovedCommits(userCommits);
  if (refusal) return refusal.error;
  if (commits.length > 0) {
    // If the user has created a commit, its `files` property is undefined. If the chat has created the commit, `files`
    // lists the files in it that contain changes by the user.
    const sentWork = commits.every(({ files }) => files)
      ? "the user's own files, which this chat has committed"
      : "the user's own commits, which are not on GitHub yet";
    // A single commit without `files` is enough for the wording about the user's own commits. For
    // example, one commit with `files` and one without make `every` return false.
    return `Nothing was published, because publishing would also push ${sentWork}: ${formatCommitSubjects(commits)}. ${USER_CAN_PUBLISH}`;
  }
  // An empty result here ends just the GitHub checks. In a chat's worktree or a folder without
  // git, `describeOwnWork` still looks for the user's files afterwards.
  if (isChatWorktree(workspace) || !hasGitEntry(workspace)) return '';
  const { changedFiles } = await readCheckoutStateForCommit(workspace, {
    withoutSubmoduleFiles: true,
  });
  if (changedFiles.length === 0) return '';
  return `Nothing was published, because publishing would also commit and push the user's uncommitted changes in the project folder: ${changedFiles.slice(0, MAX_NAMES).join(', ')}. ${USER_CAN_PUBLISH}`;
}

/**
 * Returns why an agent must not publish, or an empty string if it may. Only the user can agree to publish their own
 * commits and files.
 */
async function describeOwnWork(workspace: string, isSentToGitHub: boolean): Promise<string> {
  // The checks run from the broadest to the most specific, and the first reason found is returned.
  // Later ones stay unmentioned until the agent tries again.
  const refusal = isSentToGitHub ? await findReasonNotToPushToGitHub(workspace) : '';
  if (refusal) return refusal;
  const uncommittedFiles = await findFilesLeftUncommitted(workspace);
  if (uncommittedFiles.length > 0) {
    return `Nothing was published, because publishing would commit and push all uncommitted files, although the user has left out some of them. Uncommitted files: ${uncommittedFiles.slice(0, MAX_NAMES).join(', ')}. ${USER_CAN_PUBLISH}`;
  }
  // If the push goes to GitHub, the answer is true without a look at the remotes. Otherwise
  // `hasExternalRemote` decides.
  const isSentToExternalHost = async () => isSentToGitHub || hasExternalRemote(workspace);
  const files = await findUserFilesNeedingCommitConsent(workspace, isSentToExternalHost);
  // The two groups are kept apart because the user has to judge them differently: files the chat
  // never touched, and files that now mix the user's work with the chat's.
  const unchanged: string[] = [];
  const reworked: string[] = [];
  for (const [name, file] of files) {
    if (file.isReworked) reworked.push(name);
    else unchanged.push(name);
  }

  // Holds one phrase for each group that has files. With `a.txt` unchanged and `b.ts` reworked,
  // the message names both, joined by "; and ". These lists aren't shortened to `MAX_NAMES`, since
  // the user is asked to decide about the files.
  const userFiles: string[] = [];
  if (unchanged.length > 0) {
    userFiles.push(
      `uncommitted files of the user that this chat hasn't changed: ${unchanged.join(', ')}`,
    );
  }
  if (reworked.length > 0) {
    userFiles.push(
      `files that the user has never committed, but this chat has changed or moved: ${reworked.join(', ')}`,
    );
  }
  if (userFiles.length === 0) return '';
  return `Nothing was published, because publishing would also commit and push ${userFiles.join('; and ')}. Ask the user to click “Commit changes” in “Changes” and decide there whether to commit these files. Then publish again.`;
}

/** Lets agents publish in the same way as the user. */
export class DeploymentToolAdapter {
  constructor(private readonly options: DeploymentToolOptions) {}

  /**
   * An arrow function in a field keeps `this` bound, so the method can be handed over as a plain
   * callback.
   */
  execute = async (
    { toolCallId, params }: ToolRequest,
    context: ToolContext,
  ): Promise<ToolResult | null> => {
    // Null means that the request is for another tool, which differs from a refusal, where a
    // `ToolResult` is returned.
    if (params?.$case !== 'publishCurrentWorkspace') return null;
    const publishCurrentWorkspace = await this.publish(context);
    return { toolCallId, outcome: { $case: 'publishCurrentWorkspace', publishCurrentWorkspace } };
  };

  /** Publishes the folder in which the agent works. Refuses if this would publish the user's own files or commits. */
  private async publish({
    projectPath,
    conversationId,
    signal,
  }: ToolContext): Promise<PublishCurrentWorkspaceResult> {
    // The functions are called without their object, so implementations of these options must not
    // depend on `this`.
    const { getConversation, isSentToGitHub, publish } = this.options;
    if (!projectPath || !conversationId) {
      return refuse('Deployment requires a trusted local project chat.');
    }
    // The signal is checked again after the slow steps, because the user may cancel during any of
    // them.
    if (signal.aborted) return refuse(CANCELLED);
    const conversation = await getConversation(conversationId, signal);
    const projectId = conversation?.project_id;
    if (!projectId) return refuse('The current chat is not attached to a project.');
    if (signal.aborted) return refuse(CANCELLED);
    // An error in these checks counts as a refusal: if it is unknown whose work would be pushed,
    // nothing is published. Errors of `getConversation` and `publish` are outside this block and
    // reach the caller of `execute`.
    try {
      const isSent = await isSentToGitHub(projectId, projectPath);
      const refusal = await describeOwnWork(projectPath, isSent);
      if (refusal) return refuse(refusal);
    } catch (error) {
      return refuse(getErrorMessage(error));
    }
    // The ownership checks don't receive the signal, so a cancellation during them is noticed
    // here, at the last point before publishing starts.
    if (signal.aborted) return refuse(CANCELLED);
    const result = await publish({ projectId, projectPath }, signal);
    if (!result.success) return refuse(result.error);
    const { status } = result.deployment;
    // `deploymentId` carries the `runId` of the publish result. A status that isn't a string is
    // reported as "queued".
    return {
      success: true,
      deploymentId: result.runId,
      errorMessage: '',
      notice: result.notice ?? '',
      status: typeof status === 'string' ? status : 'queued',
    };
  }
}
