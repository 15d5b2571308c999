/*
 * Brings a cloud chat back into a folder on this computer and reports how that went. One object is
 * made per attempt, and its steps build on each other: the folder is found first, then the saved
 * state, then the git source, because each later step reads what the earlier one stored. The cloud
 * then saves its work, the commit and private files are installed here, and the cloud is told
 * last. Progress is written to a state file along the way, so a repeated attempt can skip or
 * resume finished steps. A failure after the cloud has issued a handoff ID goes through recovery.
 */
import { isAbsolute, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { getErrorMessage } from '../../../../base/common/message-of';
import { hasText } from '../../../../base/common/non-empty-text';
import { isSameFolder } from '../../../../base/node/canonical-path';
import { runGit } from '../../../../base/node/git';
import {
  type HandoffRevision,
  isMoveFromCloudToComputerComplete,
  RUNTIME_HANDOFF_PROTOCOL_VERSION,
  type RuntimeHandoffStatus,
} from '../../../shared/runtime-handoff';
import type {
  PortablePreviewConfig,
  RuntimeHandoffResumeAnswer,
  RuntimeHandoffResumeRequest,
} from '../contract/runtime-handoff';
import {
  callHandoffService,
  getHandoffApiPath,
  getHandoffStatus,
  type HandoffCall,
  type HandoffResponse,
  RECOVERY_REQUEST_TIMEOUT_MS,
  readHandoffStatus,
} from './call-handoff-service';
import { getSignedInAccountOrThrow, type HandoffAccount } from './handoff-account';
import { NOT_REGISTERED, type RuntimeHandoffIpcOptions } from './handoff-options';
import type { LocalCheckoutHandle } from './local-checkout';
import { openVostrelGitWorkspace } from './managed-source';
import {
  installProjectSecrets,
  type ProjectSecretFile,
  secretBaseline,
} from './private-files/private-inventory';
import { assertRepository } from './source/checkout-checks';
import { checkoutFromGitHub } from './source/github-checkout';
import { readHandoffGitHubCredential, readOrigin } from './source/github-credential';
import { recoverInterruptedCheckout } from './source/interrupted-checkout';
import { checkoutFromVostrelGit } from './source/managed-checkout';
import { createGitHubSourceHost } from './source/source-host';
import { getCheckoutChecksForGitHost } from './source/source-rules';
import { type HandoffWorkspace, openHandoffWorkspace } from './source/workspace';
import { type HandoffSourceState, loadState, statePath, writeHandoffRecord } from './source-state';
import { waitForGitHubSave } from './wait-for-save';
import { wakeSandbox } from './wake-sandbox';

const SIGN_IN_FIRST = 'Authentication is required to resume locally.';

const detailOf = ({ body }: HandoffResponse, fallback: string) =>
  typeof body?.detail === 'string' ? body.detail : fallback;

/**
 * Leaves out the commit, so two revisions with different `sha` values but the same branch,
 * repository and base branch give equal strings. A missing `base_branch` counts the same as null.
 */
const branchesOf = ({ branch, repository, base_branch }: HandoffRevision) =>
  JSON.stringify([branch, repository, base_branch ?? null]);

/** Moves a chat from the cloud back to this computer. After a failure, all steps can safely be repeated. */
class LocalReturn {
  /** The handoff's ID, or null until the cloud service has created the handoff. */
  handoffId: string | null = null;
  /**
   * Stays empty until `findCheckout` has accepted a folder. Callers must read it after `run` has
   * got that far.
   */
  checkout = '';
  /** The folder that this operation created because the chat had none on this computer, or null. */
  private created: LocalCheckoutHandle | null = null;
  /**
   * Assigned by `findState`. `openSource` and every step after it in `run` depend on it, so
   * nothing before `findState` may read it.
   */
  private state!: HandoffSourceState;

  constructor(
    private readonly options: RuntimeHandoffIpcOptions,
    private readonly request: RuntimeHandoffResumeRequest,
    private readonly account: HandoffAccount,
  ) {}

  async run(): Promise<RuntimeHandoffStatus> {
    const initial = await this.readStatus();
    if (initial?.migration_required) {
      throw new Error(
        initial.compatibility_message ||
          'This older cloud session needs GitHub recovery before it can return locally. Its workspace is retained.',
      );
    }
    await this.findCheckout();
    await this.findState(initial);
    const workspace = await this.openSource();
    // A folder that was created for this chat skips both steps. For an existing checkout, recovery
    // comes first, because leftovers of an interrupted checkout could otherwise be taken for the
    // user's unsaved changes. The clean check must pass before `restore` puts another commit in
    // place.
    if (!this.created) {
      await recoverInterruptedCheckout(workspace);
      await getCheckoutChecksForGitHost(workspace).assertClean(workspace);
    }

    // Reads the status a second time, because the git work above takes time and the cloud may have
    // moved on since `initial` was read.
    const current = await this.readStatus();
    if (current?.runtime_provider === 'daytona') {
      await wakeSandbox(this.options.apiBaseUrl, this.account, this.request.conversationId);
    }
    const preview = await this.keepPreview(current);
    const saved = await this.prepare();
    // An earlier attempt may have committed the move and failed afterwards. Then nothing is
    // fetched or written to the checkout again, and only the local bookkeeping is completed.
    if (isMoveFromCloudToComputerComplete(saved)) return this.finish(saved);
    const revision = this.revisionOf(saved);
    const secrets = await this.readSecrets();
    // The private files are read before this decision because they are part of it: the same commit
    // with changed private files still has to be restored.
    if (!this.isRestored(revision, secrets)) await this.restore(workspace, revision, secrets);
    const { conversationId } = this.request;
    if (preview) {
      await this.options.restoreLocalPreviewConfig(conversationId, this.checkout, preview);
    }
    // The commit comes last, so an error in any step above leaves the move uncommitted and
    // `recover` can decide whether to keep it open.
    return this.finish(await this.commit(revision));
  }

  /**
   * Must be called after moving the chat to this computer has failed. If the move can be tried again, returns its
   * status. Otherwise, cancels the move and returns null.
   */
  async recover(): Promise<RuntimeHandoffStatus | null> {
    const { conversationId } = this.request;
    const accessToken = await this.account.lastToken();
    const { apiBaseUrl } = this.options;
    // A failed read counts as an unknown status. The comparison below is then false, so the move
    // is cancelled rather than reported as retryable.
    const status = await readHandoffStatus(apiBaseUrl, accessToken, conversationId).catch(
      () => null,
    );
    // The status must describe this very handoff, not a newer one of the same chat. For example, a
    // matching ID with direction `to_local` and phase `failed` isn't open, so it leads to the
    // cancel request.
    const isOpen =
      status?.handoff_id === this.handoffId &&
      status?.direction === 'to_local' &&
      !['resuming_local', 'active_cloud', 'failed'].includes(status.phase);
    if (status && isOpen) return status;
    // An error here is swallowed, so that the caller can still report the original failure. The
    // result is null whether or not the cancel request gets through.
    await callHandoffService(
      apiBaseUrl,
      `${getHandoffApiPath(conversationId)}/abort-local-resume`,
      {
        operation: 'Local resume recovery',
        method: 'POST',
        body: { handoff_id: this.handoffId },
        timeoutMs: RECOVERY_REQUEST_TIMEOUT_MS,
        accessToken,
      },
    ).catch(() => {});
    return null;
  }

  private log(step: string): void {
    const { conversationId } = this.request;
    console.info(`[runtime-handoff] local resume ${step} conversation=${conversationId}`);
  }

  /**
   * Asks the account for a token on each call instead of storing one, since a move can outlast a
   * single token.
   */
  private async call(route: string, call: HandoffCall): Promise<HandoffResponse> {
    const path = `${getHandoffApiPath(this.request.conversationId)}/${route}`;
    return callHandoffService(this.options.apiBaseUrl, path, {
      ...call,
      accessToken: await this.account.token(),
    });
  }

  private async readStatus(): Promise<RuntimeHandoffStatus | null> {
    const accessToken = await this.account.token();
    const { apiBaseUrl } = this.options;
    return readHandoffStatus(apiBaseUrl, accessToken, this.request.conversationId);
  }

  private async findCheckout(): Promise<void> {
    const { conversationId, projectPath } = this.request;
    const bound = await this.options.getProjectPathForConversation(conversationId);
    // Despite its name, `created` can also describe a folder from an earlier attempt. Its
    // `restoredSha` and `checkoutId` tell how far that attempt got.
    if (!bound) this.created = await this.options.localCheckout.create(conversationId);
    const path = bound ?? this.created?.root;
    if (!path || !isAbsolute(path)) {
      throw new Error(
        'The original local checkout is unavailable on this computer. Reconnect it before returning from cloud.',
      );
    }
    this.checkout = resolve(path);
    // The request may leave out `projectPath`. If it is given, it must be absolute and lead to the
    // same folder, otherwise the chat would be restored into a different project than the window
    // shows.
    if (projectPath && !(isAbsolute(projectPath) && isSameFolder(projectPath, this.checkout))) {
      throw new Error(
        'The local checkout does not match this chat. Reconnect the original checkout before returning from cloud.',
      );
    }
    if (!this.options.isProjectRootRegistered(this.checkout)) throw new Error(NOT_REGISTERED);
  }

  /**
   * The name depends on both the cloud address and the chat, so the same chat ID at two cloud
   * addresses has two separate files.
   */
  private get stateFile(): string {
    const { apiBaseUrl, gitStateDirectory } = this.options;
    return statePath(gitStateDirectory, apiBaseUrl, this.request.conversationId);
  }

  /**
   * Merges the change into the state and writes the whole record. A key that is set to undefined
   * disappears from the file, because JSON leaves it out, while null is kept. The account is
   * checked first, so a state isn't saved after the user has switched accounts.
   */
  private async saveState(change: Partial<HandoffSourceState>): Promise<void> {
    this.account.assertSame();
    this.state = { ...this.state, ...change };
    await writeHandoffRecord(this.options.gitStateDirectory, this.stateFile, this.state);
  }

  private async findState(initial: RuntimeHandoffStatus | null): Promise<void> {
    // An existing checkout, or a created folder that was fully restored before, must have a state
    // file, and `loadState` throws without one. Only a folder that is still to be filled gets its
    // state from the cloud's status below.
    if (!this.created || this.created.restoredSha) {
      this.state = await loadState(this.stateFile, this.checkout);
      return;
    }
    const { git_revision: revision, source_transport: transport, handoff_id } = initial ?? {};
    if (!revision || (transport !== 'github' && transport !== 'forgejo') || !hasText(handoff_id)) {
      throw new Error(
        'The cloud source identity is unavailable. The empty local checkout was retained for a safe retry.',
      );
    }
    const isManaged = transport === 'forgejo';
    if (isManaged && !this.account.id) {
      throw new Error('Sign in with the account that owns this cloud project.');
    }
    // An attempt that stopped halfway may have left a state file. Its private file digests,
    // unfinished installation and preview are carried over, so that the retry knows what it has
    // already written. Without a readable file, the digests start out empty.
    const earlier = await loadState(this.stateFile, this.checkout).catch(() => null);
    this.state = {
      source_transport: transport,
      ...(initial?.forge_project_id && { forge_project_id: initial.forge_project_id }),
      ...(isManaged && { managed_account_id: this.account.id ?? undefined }),
      source_handoff_id: handoff_id,
      project: this.checkout,
      base_sha: revision.sha,
      revision,
      secrets: earlier?.secrets ?? {},
      installing: earlier?.installing,
      return_preview_config: earlier?.return_preview_config,
    };
    await this.saveState({});
  }

  private openSource = (): Promise<HandoffWorkspace> =>
    this.state.source_transport === 'forgejo' ? this.openManaged() : this.openGitHub();

  private openManaged(): Promise<HandoffWorkspace> {
    // The owner is taken from the saved state and compared again on every token request, so
    // switching accounts during the move makes the next request fail instead of using the wrong
    // account's token.
    const { managed_account_id: owner, forge_project_id: projectId } = this.state;
    const getAccessToken = async () => {
      if (!owner || this.account.id !== owner) {
        throw new Error('Sign in with the account that started this handoff.');
      }
      return this.account.token();
    };
    return openVostrelGitWorkspace(this.options, {
      conversationId: this.request.conversationId,
      projectPath: this.checkout,
      projectId,
      scope: 'read',
      account: this.account,
      getAccessToken,
    });
  }

  private async openGitHub(): Promise<HandoffWorkspace> {
    const { repository } = this.state.revision;
    // A created folder has no remote at first, but `assertRepository` below compares the
    // repository with `origin`. On a retry the remote already exists, and adding it again would
    // make git fail.
    if (this.created && !(await readOrigin(this.checkout))) {
      const { url } = createGitHubSourceHost(
        { repository, token: '' },
        { anonymousReadOnly: true },
      );
      await runGit(['remote', 'add', 'origin', url], this.checkout);
    }
    const credential = await readHandoffGitHubCredential(
      this.checkout,
      this.options.githubCommands,
    ).catch((error) => {
      // A missing credential doesn't stop a created folder, which goes on with the repository name
      // from the saved state. For an existing checkout, the error ends the move.
      if (this.created) return { repository, token: '' };
      throw error;
    });
    if (!credential) throw new Error('Connect GitHub before returning locally.');
    const host = createGitHubSourceHost(credential, { anonymousReadOnly: !credential.token });
    const workspace = openHandoffWorkspace(this.checkout, host);
    await assertRepository(workspace);
    return workspace;
  }

  /** Saves the configuration of the cloud's preview, which would otherwise be lost when the sandbox ends. */
  private async keepPreview(
    current: RuntimeHandoffStatus | null,
  ): Promise<PortablePreviewConfig | null> {
    // Undefined means that the preview was never captured, and null means that it was captured and
    // there was none. Only undefined leads to a new capture, and not even that if the move is
    // already complete.
    const { return_preview_config: kept } = this.state;
    if (kept !== undefined || (current && isMoveFromCloudToComputerComplete(current)))
      return kept ?? null;
    const { conversationId } = this.request;
    const preview = await this.options.captureCloudPreviewConfig(conversationId);
    // Saves null as well, so that a retry doesn't ask the cloud again, perhaps after the sandbox
    // has ended.
    await this.saveState({ return_preview_config: preview });
    return preview;
  }

  /** Asks the cloud service to push the chat's work to the git host, and waits until this is done. */
  private async prepare(): Promise<RuntimeHandoffStatus> {
    this.log('preparing');
    const answer = await this.call('prepare-local-resume', {
      operation: 'Local resume preparation',
      method: 'POST',
      body: {
        protocol_version: RUNTIME_HANDOFF_PROTOCOL_VERSION,
        source_handoff_id: this.state.source_handoff_id,
        local_origin_runtime_id: this.request.localOriginRuntimeId,
        git_base_head: this.state.base_sha,
      },
    });
    const prepared = getHandoffStatus(answer);
    if (!hasText(prepared?.handoff_id)) {
      throw new Error(detailOf(answer, 'Could not prepare the local resume.'));
    }
    // Must be set before the wait. From here on, a failure makes `returnChatToComputer` call
    // `recover`, which would otherwise not know which handoff to check or cancel.
    this.handoffId = prepared.handoff_id;
    const { conversationId } = this.request;
    return waitForGitHubSave(this.options.apiBaseUrl, this.account, conversationId, prepared);
  }

  private revisionOf({ git_revision: revision }: RuntimeHandoffStatus): HandoffRevision {
    this.log('fetching source');
    if (!revision) throw new Error('The cloud has not confirmed its source commit.');
    // A new commit is expected, because the chat went on working in the cloud. A different branch,
    // repository or base branch is refused before `restore` touches the checkout.
    if (branchesOf(revision) !== branchesOf(this.state.revision)) {
      throw new Error('The source handoff branch changed. Your local checkout was preserved.');
    }
    return revision;
  }

  private async readSecrets(): Promise<ProjectSecretFile[]> {
    const route = `project-secrets?handoff_id=${encodeURIComponent(this.handoffId ?? '')}`;
    const { ok, body } = await this.call(route, {
      operation: 'Encrypted project secrets',
      redirect: 'error',
    });
    // An empty list is a valid answer and means that there are no private files. A missing list
    // throws, so that it can't be mistaken for an empty one.
    const files = body?.files;
    if (ok && Array.isArray(files)) return files as ProjectSecretFile[];
    throw new Error('Project secrets are unavailable. Retry Work locally.');
  }

  /**
   * Returns whether the folder already has this commit and these private files. Private files can change without a new
   * commit.
   */
  private isRestored({ sha }: HandoffRevision, files: ProjectSecretFile[]): boolean {
    // Can only be true for a created folder. An existing checkout has no `restoredSha`, so it is
    // restored on every attempt.
    return (
      this.created?.restoredSha === sha &&
      isDeepStrictEqual(secretBaseline(files), this.state.secrets)
    );
  }

  private async restore(
    workspace: HandoffWorkspace,
    revision: HandoffRevision,
    files: ProjectSecretFile[],
  ): Promise<void> {
    // Keeps the state object from before the restore. `saveState` replaces `this.state` with a new
    // object instead of changing this one, so `state.secrets` below remains the old baseline.
    const { created, state } = this;
    const options = { initialize: created !== null };
    this.account.assertSame();
    if (state.source_transport === 'forgejo') {
      // `openManaged` requests new credentials, because the previous ones may have expired in the meantime.
      await checkoutFromVostrelGit(await this.openManaged(), revision, options);
    } else {
      await checkoutFromGitHub(workspace, revision, options);
    }
    // A created folder receives every file that the cloud sent. An existing checkout selects only
    // the paths in its baseline: if that lists `.env` and the cloud sends `.env` and `.env.test`,
    // only `.env` is selected.
    await installProjectSecrets(workspace, files, {
      selected: created ? files.map(({ path }) => path) : Object.keys(state.secrets),
      baseline: state.secrets,
      interrupted: state.installing,
      // Records the installation before files are written. If the application stops in between,
      // the next attempt finds the record and passes it as `interrupted`.
      beforeWriting: (installing) => this.saveState({ installing }),
    });
    // Stores the new revision and digests and removes the installation record in a single write,
    // so the file can't claim both a finished and an unfinished installation.
    await this.saveState({ revision, secrets: secretBaseline(files), installing: undefined });
    if (!created) return;
    const { conversationId } = this.request;
    // Must come after the state is saved. Once a folder counts as restored, `findState` insists on
    // its state file, and `isRestored` trusts the digests in it.
    await this.options.localCheckout.markRestored(conversationId, this.checkout, revision.sha);
  }

  private async commit({ sha }: HandoffRevision): Promise<RuntimeHandoffStatus> {
    const { created, options, request, checkout } = this;
    const { conversationId } = request;
    // Null for an existing checkout, and then left out of the request. A created folder is
    // registered here unless an earlier attempt already gave it a `checkoutId`.
    const bindingId =
      created &&
      (created.checkoutId ?? (await options.localCheckout.register(conversationId, checkout, sha)));
    this.log('committing');
    const answer = await this.call('commit-local-resume', {
      operation: 'Local resume commit',
      method: 'POST',
      body: {
        handoff_id: this.handoffId,
        ...(bindingId && { checkout_binding_id: bindingId }),
      },
    });
    const committed = getHandoffStatus(answer);
    if (committed) return committed;
    // A successful answer may lack a status. The status is then read separately and has to show a
    // completed move, otherwise the attempt counts as failed.
    const status = answer.ok ? await this.readStatus() : null;
    if (status && isMoveFromCloudToComputerComplete(status)) return status;
    throw new Error(detailOf(answer, 'Could not complete the local resume.'));
  }

  /**
   * Also reached when an earlier attempt had already committed, so a created folder is finalized
   * even if that attempt stopped right after the commit.
   */
  private async finish(status: RuntimeHandoffStatus): Promise<RuntimeHandoffStatus> {
    const { localCheckout } = this.options;
    if (this.created) await localCheckout.finalize(this.request.conversationId, this.checkout);
    return status;
  }
}

/**
 * Moves a chat from the cloud back to this computer. If that fails, the result says whether another attempt is
 * possible.
 */
export async function returnChatToComputer(
  options: RuntimeHandoffIpcOptions,
  request: RuntimeHandoffResumeRequest,
  returningChats: Set<string>,
): Promise<RuntimeHandoffResumeAnswer> {
  const { conversationId } = request;
  // Nothing is awaited between this check and the `add` below, so two simultaneous requests for
  // one chat can't both pass.
  if (returningChats.has(conversationId)) {
    return { success: false, error: 'This chat is already moving locally.' };
  }
  returningChats.add(conversationId);
  let move: LocalReturn | undefined;
  try {
    move = new LocalReturn(
      options,
      request,
      await getSignedInAccountOrThrow(options, SIGN_IN_FIRST),
    );
    // The order of the properties matters: `move.checkout` is read after `run` has finished, and
    // is still empty before that. The `await` keeps a rejection inside this `try`.
    return { success: true, handoff: await move.run(), projectPath: move.checkout };
  } catch (failure) {
    const error = getErrorMessage(failure);
    // Without a handoff ID, the cloud has nothing to cancel. This covers a failed sign-in as well,
    // where `move` is still undefined.
    const handoff = move?.handoffId ? await move.recover() : null;
    if (!move || !handoff) return { success: false, error };
    return { success: false, error, retryable: true, handoff, projectPath: move.checkout };
  } finally {
    // Runs after `recover` has ended too, so a new attempt can't start while the old one is still
    // being cancelled.
    returningChats.delete(conversationId);
  }
}
