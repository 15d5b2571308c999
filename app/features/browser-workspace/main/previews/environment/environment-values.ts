import { dirname } from 'node:path';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import {
  getCheckoutRoot,
  isCollaboratorWorktree,
  unmarkCollaboratorWorktree,
} from '../../../../../../base/node/git';
import { BROWSER_WORKSPACE_IPC } from '../../../contract/browser-workspace';
import type {
  DisplayedEnvRequest,
  EnvRequestAnswer,
  EnvRequestDismissal,
  EnvRequestSubmission,
  PendingEnvResumption,
  WaitingChat,
} from '../../../contract/env-requests';
import type { SavedEnvRecords } from '../../browser-workspace-persistence';
import type { BrowserWorkspaceRecord } from '../../browser-workspace-types';
import type { SendToWindow, WorkspaceState } from '../../workspace-state';
import type { PreviewRuntimeManager } from '../server/preview-runtime-manager';
import { EnvVarRequestStore } from './env-var-request-store';
import { findProjectEnvFile } from './project-env-file';
import { SecretRestorationError, SecretSources } from './secret-sources';

export interface EnvironmentValuesOptions {
  send: SendToWindow;
  isMadeForConversation(folder: string): boolean;
}

/**
 * Manages the environment values that projects need but agents must not see. The user enters them, and they are
 * removed from the output of previews.
 */
export class EnvironmentValues {
  readonly requests: EnvVarRequestStore;
  readonly restorationErrors = new Map<string, SecretRestorationError>();
  private readonly sources = new SecretSources();

  constructor(
    private readonly state: WorkspaceState,
    private readonly previews: Pick<
      PreviewRuntimeManager,
      'registerSensitiveValues' | 'setSensitiveValues'
    >,
    private readonly options: EnvironmentValuesOptions,
  ) {
    this.requests = new EnvVarRequestStore({
      sources: this.sources,
      workspaceOf: (conversationId) => {
        const workspace = this.workspaceOf(conversationId);
        if (!workspace) return null;
        const { workspaceId, canonicalProjectPath } = workspace;
        return { workspaceId, projectRoot: canonicalProjectPath };
      },
      projectFileOf: (path) => findProjectEnvFile(path, options.isMadeForConversation),
      schedulePersist: state.schedulePersist,
      emitChanged: (conversationId) => void this.sendRequestToWindow(conversationId),
      onValuesSubmitted: (path, secrets) => {
        for (const { workspaceId } of this.workspacesWith(path)) {
          previews.registerSensitiveValues(workspaceId, secrets);
        }
      },
      onBeforeWrite: (path) => unmarkCollaboratorWorktree(getCheckoutRoot(dirname(path))),
    });
  }

  hydrate({ pendingEnvRequests, pendingEnvResumptions, secretSources }: SavedEnvRecords): void {
    this.requests.hydrate(pendingEnvRequests, pendingEnvResumptions);
    void this.requests.deleteTemporaryFiles();
    this.sources.hydrate(secretSources);
  }

  toRecords = (): SavedEnvRecords => this.requests.toRecords();

  getPendingEnvRequest = async (conversationId: string): Promise<DisplayedEnvRequest | null> => {
    await this.state.ready;
    return this.requests.get(conversationId);
  };

  /** Returns the chats that wait for environment values, except archived ones. */
  listWaiting = async (): Promise<WaitingChat[]> => {
    await this.state.ready;
    return this.requests.toRecords().pendingEnvRequests.flatMap(({ conversationId }) => {
      const projectPath = this.workspaceOf(conversationId)?.canonicalProjectPath;
      const isSeen = projectPath && !this.state.conversations.isArchived(conversationId);
      return isSeen ? { conversationId, projectPath } : [];
    });
  };

  getPendingEnvResumption = async (
    conversationId: string,
  ): Promise<PendingEnvResumption | null> => {
    await this.state.ready;
    return this.requests.getResumption(conversationId);
  };

  /** Records that the agent has received the user's answer. Returns false if there is no such answer. */
  acknowledgePendingEnvResumption = async (requestId: string): Promise<boolean> => {
    await this.state.ready;
    if (!this.requests.acknowledgeResumption(requestId)) return false;
    await this.state.flushPersist();
    return true;
  };

  submitPendingEnvRequest = async (submission: EnvRequestSubmission): Promise<EnvRequestAnswer> => {
    await this.state.ready;
    const result = await this.requests.submit(submission);
    const workspace = this.workspaceOf(submission.conversationId);
    // Ignore the error: it's recorded in `restorationErrors`, and the server won't start until it is resolved.
    if (workspace) await this.refreshSensitiveValues(workspace).catch(() => {});
    if (result.success) await this.saveAnswer();
    return result;
  };

  dismissPendingEnvRequest = async (dismissal: EnvRequestDismissal): Promise<EnvRequestAnswer> => {
    await this.state.ready;
    const result = this.requests.dismiss(dismissal);
    if (result.success) await this.saveAnswer();
    return result;
  };

  takeOver = ({ workspaceId }: BrowserWorkspaceRecord, from: string, to: string): void =>
    this.sources.takeOver(workspaceId, from, to);

  /**
   * Copies the chat's environment values from its previous folder, so that the user doesn't have to enter them again.
   * Worktrees that were created for collaborators don't get any environment values.
   */
  async copyPreviousValues({ canonicalProjectPath: root }: BrowserWorkspaceRecord): Promise<void> {
    if (!root || (await isCollaboratorWorktree(root))) return;
    await this.requests.copyPreviousValues(root).catch((error) => {
      console.warn(
        '[browser-workspace] Values could not be copied to the folder of the chat:',
        getErrorMessage(error),
      );
    });
  }

  /**
   * Reloads the secrets that are removed from the server's output. If that isn't possible, throws an error, and the
   * server must not be started, because it could print a secret.
   */
  async refreshSensitiveValues({
    workspaceId,
    canonicalProjectPath,
  }: BrowserWorkspaceRecord): Promise<void> {
    if (!canonicalProjectPath) return;
    try {
      const values = await this.sources.loadSecretValues(workspaceId, canonicalProjectPath);
      this.previews.setSensitiveValues(workspaceId, values);
      this.restorationErrors.delete(workspaceId);
    } catch (error) {
      const reason =
        error instanceof SecretRestorationError
          ? error
          : new SecretRestorationError(
              'secret_restoration_failed',
              'Preview secrets could not be restored safely; preview start was blocked.',
            );
      this.restorationErrors.set(workspaceId, reason);
      throw reason;
    }
  }

  /**
   * Saves the user's answer, so that it survives a crash. If that fails, the answer is still in memory, and the agent
   * receives it unless the application ends first.
   */
  private saveAnswer = (): Promise<void> => this.state.flushPersist().catch(() => {});

  /**
   * Returns the user's values that contain "$". The server must get them as environment variables, because it would
   * treat "$" in an environment file as the start of a variable name.
   */
  loadLiteralValues = ({ canonicalProjectPath }: BrowserWorkspaceRecord, cwd: string) =>
    canonicalProjectPath ? this.sources.loadLiteralValues(canonicalProjectPath, cwd) : {};

  forget({ workspaceId, canonicalProjectPath }: BrowserWorkspaceRecord): void {
    this.requests.clearWorkspace(workspaceId, canonicalProjectPath);
    this.restorationErrors.delete(workspaceId);
  }

  private workspaceOf = (conversationId: string): BrowserWorkspaceRecord | undefined =>
    this.state.getWorkspace(this.state.conversations.get(conversationId) ?? '');

  private workspacesWith = (path: string): BrowserWorkspaceRecord[] =>
    [...this.state.workspaces.values()].filter(
      ({ canonicalProjectPath: folder }) => folder && isPathInsideRoot(folder, path),
    );

  async sendRequestToWindow(conversationId: string): Promise<void> {
    const request = await this.requests.get(conversationId);
    this.options.send(BROWSER_WORKSPACE_IPC.envRequestChanged, { conversationId, request });
  }
}
