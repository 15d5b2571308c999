/*
 * Moves a chat and the code in its checkout to the cloud in two stages. The service first prepares
 * a handoff; then the branch is pushed, and a commit request hands over the pushed revision, the
 * private files and the preview configuration. `moveChatToCloud` reserves the checkout, runs one
 * `CloudHandoff` and turns the outcome into an answer. That object carries `handoffId` and
 * `isSettled` from step to step, and after an error these two decide whether to look for a late
 * success and how to end the record of the unfinished handoff.
 */
import { resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isRecord } from '../../../../base/common/is-record';
import { getErrorMessage } from '../../../../base/common/message-of';
import { hasText } from '../../../../base/common/non-empty-text';
import { isSameFolder } from '../../../../base/node/canonical-path';
import {
  type HandoffRevision,
  INCOMPATIBLE_CLOUD,
  RUNTIME_HANDOFF_PROTOCOL_VERSION,
  type RuntimeHandoffReadiness,
  type RuntimeHandoffStatus,
  supportsStrictActorPlacement,
} from '../../../shared/runtime-handoff';
import type {
  PortablePreviewConfig,
  RuntimeHandoffStartAnswer,
  RuntimeHandoffStartRequest,
} from '../contract/runtime-handoff';
import {
  callHandoffService,
  fetchRuntimeHandoffReadiness,
  getHandoffApiPath,
  getHandoffStatus,
  type HandoffResponse,
  readHandoffStatus,
  runtimeHandoffErrorMessage,
} from './call-handoff-service';
import { getSignedInAccountOrThrow, type HandoffAccount } from './handoff-account';
import { HandoffBasis } from './handoff-basis';
import { NOT_REGISTERED, type RuntimeHandoffIpcOptions } from './handoff-options';
import { openVostrelGitWorkspace } from './managed-source';
import {
  assertProjectSecretsUnchanged,
  collectProjectSecrets,
} from './private-files/discover-private-files';
import { type ProjectSecretFile, secretBaseline } from './private-files/private-inventory';
import { excludeSensitivePathsFromGit } from './private-files/sensitive-paths';
import { type GitHubPreparation, prepareHandoffGitHub } from './source/prepare-github';
import { saveCurrentBranchAndPush } from './source/save-branch';
import type { HandoffWorkspace } from './source/workspace';
import { type HandoffSourceState, statePath, writeHandoffRecord } from './source-state';
import { cancelHandoff, type UnfinishedHandoffs } from './unfinished-handoffs';

/**
 * One entry for each attempt: the first is sent at once, and the others wait 1, 2, 4 and 8
 * seconds. That makes at most five attempts, with 15 seconds of waiting between them.
 */
const PREPARE_RETRY_DELAYS_MS = [0, 1000, 2000, 4000, 8000];
const IN_PROGRESS = 'A cloud move is already in progress for this checkout.';
const NOT_SECURED = 'Could not secure the local agent state.';

const OLD_LOGIN =
  'Update the Vostrel backend before continuing on cloud so your Codex login and selected model can be verified.';

/**
 * The features that the cloud service must have for a handoff, and the error message for each missing one, in the order
 * of the checks.
 */
const REQUIREMENTS: [name: keyof RuntimeHandoffReadiness, sentence: string][] = [
  [
    'branch_preserving_handoff',
    'Update the backend and cloud runtime before moving this chat so its branch and PR context are preserved.',
  ],
  [
    'github_only_handoff',
    'Update the Vostrel backend before moving this chat so cloud commits can return locally.',
  ],
  ['codex_auth_handoff', OLD_LOGIN],
  ['selected_model_warmup', OLD_LOGIN],
  [
    'automatic_project_config',
    'Update the Vostrel backend and cloud runtime before moving project configuration automatically.',
  ],
];

/** Returns whether a handoff to the cloud has succeeded, and was neither canceled nor reversed. */
const hasSucceeded = ({ phase, direction }: RuntimeHandoffStatus) =>
  phase !== 'securing' && phase !== 'failed' && phase !== 'idle' && direction !== 'to_local';

/**
 * A successful answer, or one without an error record, leaves `error` empty and so gives false.
 * Both the code and the `retryable` flag must match, so other failures end the attempts at once.
 */
const isWorthRepeating = ({ ok, body }: HandoffResponse) => {
  const error = !ok && isRecord(body?.error) ? body.error : {};
  return error.code === 'cloud_workers_not_ready' && error.retryable === true;
};

/** The handoff of a chat from this computer to the cloud. */
class CloudHandoff {
  /**
   * Filled by the GitHub preparation. The caller also returns these when the handoff turns out to
   * have succeeded after an error.
   */
  readonly warnings: string[] = [];
  /** The handoff's ID, or null until the cloud service has created the handoff. */
  handoffId: string | null = null;
  /**
   * Whether the cloud service knows that the handoff has succeeded or was canceled. Null until the cloud service is
   * asked to start the handoff.
   */
  isSettled: boolean | null = null;
  /**
   * Holds what the handoff is based on. `run` calls `find` on it before any step reads its
   * checkout, provider or context.
   */
  private readonly ground: HandoffBasis;

  constructor(
    private readonly options: RuntimeHandoffIpcOptions,
    private readonly request: RuntimeHandoffStartRequest,
    private readonly account: HandoffAccount,
    /** Reserves the checkout. Throws if another handoff is using it. */
    private readonly claim: (checkout: string) => void,
    private readonly openMoves: UnfinishedHandoffs,
  ) {
    this.ground = new HandoffBasis(options, request, account);
  }

  /**
   * Runs the steps in a fixed order. An error before `prepare` sets `isSettled` leaves that field
   * null, so the caller doesn't touch the record of an earlier handoff. The basis is checked again
   * after slow steps, because the user can go on working in the meantime.
   */
  async run(): Promise<RuntimeHandoffStatus> {
    const readiness = await this.readReadiness();
    await this.ground.find(readiness.preparation_context === true);
    // The chat's actual checkout is known only after `find`, so the reservation for the requested
    // folder is moved here, before anything is prepared in the checkout.
    this.claim(this.ground.checkout);
    await this.ground.assertCurrent();
    const github = await this.prepareSource(readiness);
    if (github) await this.linkRepository(github);
    await this.ground.assertCurrent();
    // Checks the private files before the cloud service starts the handoff, which must not happen if one of them can't
    // be transferred.
    if (github) await collectProjectSecrets(github.workspace);
    const { captureLocalPreviewConfig, prepareCloudHandoffCredentials } = this.options;
    const { conversationId, localOriginRuntimeId } = this.request;
    const preview = await captureLocalPreviewConfig(conversationId, this.ground.checkout);
    await this.ground.assertCurrent();
    await prepareCloudHandoffCredentials(
      localOriginRuntimeId,
      conversationId,
      this.ground.checkout,
    );
    await this.ground.assertCurrent();
    const prepared = await this.prepare(github);
    // Only `securing` means that the service is waiting for the source. A handoff that is already
    // further, such as one in `cloud_queued` that isn't on its way back, is returned without
    // another push; `failed` and `idle` become errors.
    if (prepared.phase !== 'securing') {
      if (hasSucceeded(prepared)) return prepared;
      throw new Error(prepared.failure_reason || NOT_SECURED);
    }
    // With GitHub the workspace already exists. A managed workspace can be opened only now,
    // because its project ID comes with the answer to `prepare`.
    const workspace = github?.workspace ?? (await this.openManaged(prepared));
    const { revision, secrets } = await this.save(workspace, prepared, github?.identity);
    return this.commit(revision, secrets, preview);
  }

  /** Checks after an error whether the handoff has succeeded anyway. Otherwise, cancels it and returns null. */
  async recover(): Promise<RuntimeHandoffStatus | null> {
    const { apiBaseUrl } = this.options;
    const { conversationId } = this.request;
    const accessToken = await this.account.lastToken();
    // A status that can't be read counts as unknown, and the handoff is then canceled.
    const status = await readHandoffStatus(apiBaseUrl, accessToken, conversationId).catch(
      () => null,
    );
    // An error here doesn't prove a failure there: the service may have completed the commit
    // although its answer got lost. Comparing the IDs keeps the status of another handoff of the
    // same chat from passing as this one's success.
    if (status && status.handoff_id === this.handoffId && hasSucceeded(status)) {
      this.isSettled = true;
      return status;
    }
    const move = { conversationId, handoffId: this.handoffId };
    // If canceling throws, the handoff stays unsettled, and the caller passes that false on to
    // `unfinishedHandoffs.end`.
    this.isSettled = await cancelHandoff(apiBaseUrl, accessToken, move).catch(() => false);
    return null;
  }

  private async readReadiness(): Promise<RuntimeHandoffReadiness> {
    const accessToken = await this.account.token();
    const { apiBaseUrl } = this.options;
    const { readiness } = await fetchRuntimeHandoffReadiness(apiBaseUrl, accessToken);
    if (!readiness) {
      throw new Error('Cloud connection is unavailable. Retry when Vostrel is ready.');
    }
    if (!supportsStrictActorPlacement(readiness)) throw new Error(INCOMPATIBLE_CLOUD);
    // Finds the first missing feature in the order of the table. A flag that is absent counts as
    // missing, because only `true` passes. If nothing is missing, the empty array leaves
    // `sentence` undefined.
    const [, sentence] = REQUIREMENTS.find(([name]) => readiness[name] !== true) ?? [];
    if (sentence) throw new Error(sentence);
    return readiness;
  }

  /**
   * Prepares the repository on GitHub. Returns null for a project on Vostrel Git, where the cloud service chooses the
   * repository.
   */
  private async prepareSource(
    readiness: RuntimeHandoffReadiness,
  ): Promise<GitHubPreparation | null> {
    if (this.ground.provider === 'vostrel') {
      // The token isn't used here. The call makes the move stop early if there is no account ID,
      // nobody is signed in or the account has changed.
      await this.managedToken();
      const { conversationId } = this.request;
      const bound = await this.options.getProjectPathForConversation(conversationId);
      if (!isSameFolder(bound, this.ground.checkout)) {
        throw new Error('This directory does not match the conversation project.');
      }
      // Null tells `run` to skip the GitHub steps and to open the workspace from the answer to
      // `prepare`.
      if (readiness.managed_forge_handoff === true) return null;
      throw new Error('Managed cloud storage is unavailable. Your files remain local.');
    }
    const github = await prepareHandoffGitHub(this.ground.checkout, {
      commands: this.options.githubCommands,
      knownRepository: this.ground.context.project.repository_full_name || null,
      assertCurrent: this.ground.assertCurrent,
      assertAccount: this.account.assertSame,
    });
    this.warnings.push(...github.warnings);
    if (readiness.github_credential_handoff === true) return github;
    throw new Error('Update the Vostrel backend to securely reuse GitHub authentication in cloud.');
  }

  /**
   * An arrow function, because `openManaged` passes it on as a callback, where a plain method
   * would lose `this`. A missing account ID is reported with the same message as a changed
   * account.
   */
  private managedToken = async (): Promise<string> => {
    const changed = 'The signed-in account changed. Retry the handoff.';
    if (!this.account.id) throw new Error(changed);
    return this.account.token(changed);
  };

  /** Links the project to its repository, if the cloud service doesn't know the repository yet. */
  private async linkRepository({ credential }: GitHubPreparation): Promise<void> {
    const { projectId, project } = this.ground.context;
    // The known name was already given to `prepareHandoffGitHub`, so there is nothing left to
    // register.
    if (project.repository_full_name) return;
    if (!hasText(project.name?.trim())) {
      throw new Error('The project name is unavailable. Refresh and retry.');
    }
    await this.options.registerProjectRepository({
      projectId,
      projectName: project.name ?? '',
      projectPath: this.ground.checkout,
      repository: credential.repository,
      githubToken: credential.token,
      assertCurrent: this.account.assertSame,
    });
    // The context still shows the project as it was before the registration, so it is read again
    // to confirm the link.
    await this.ground.read(projectId);
    const linked = this.ground.context.project.repository_full_name;
    // Ignores case, so `Owner/Repo` matches `owner/repo`. A name that is still missing gives
    // undefined, which differs from any repository and therefore throws too.
    if (linked?.toLowerCase() !== credential.repository.toLowerCase()) {
      throw new Error(
        'The GitHub repository could not be linked to this project. Refresh and retry.',
      );
    }
    this.ground.note();
  }

  private async prepare(github: GitHubPreparation | null): Promise<RuntimeHandoffStatus> {
    const { conversationId, localOriginRuntimeId } = this.request;
    const path = `${getHandoffApiPath(conversationId)}/prepare`;
    // Names exactly one kind of source: the GitHub credential, or `managed_source` if the service
    // is to choose the repository.
    const body = {
      protocol_version: RUNTIME_HANDOFF_PROTOCOL_VERSION,
      project_path: this.ground.checkout,
      ...(github ? { github_credential: github.credential } : { managed_source: true }),
      local_origin_runtime_id: localOriginRuntimeId,
    };
    // Must come before `isSettled` is set. If no token is available, nothing has been asked of the
    // service, and the field has to stay null.
    const accessToken = await this.account.token(NOT_SECURED);
    this.isSettled = false;
    // Noted without an ID before the first request, so that a handoff is on record even if the app
    // never receives the answer. The ID is noted as soon as it is known.
    await this.openMoves.note(conversationId, null);
    let answer: HandoffResponse | undefined;
    // Ends with the first answer that isn't worth repeating. If the fifth attempt still finds the
    // workers not ready, its answer is kept and reported as the error below.
    for (const delay of PREPARE_RETRY_DELAYS_MS) {
      await wait(delay);
      answer = await callHandoffService(this.options.apiBaseUrl, path, {
        operation: 'Cloud handoff preparation',
        method: 'POST',
        accessToken,
        body,
      });
      if (!isWorthRepeating(answer)) break;
    }
    const prepared = answer && getHandoffStatus(answer);
    // An answer without an ID can be neither committed nor canceled, so it counts as a failure.
    // `handoffId` then stays null, and the caller skips `recover`.
    if (!hasText(prepared?.handoff_id)) {
      throw new Error(runtimeHandoffErrorMessage(answer?.body ?? null, NOT_SECURED));
    }
    // From here on, an error makes the caller run `recover`, which needs this ID to recognize or
    // cancel the handoff. It is set before the next `await`, so a failure to write the note is
    // covered as well.
    this.handoffId = prepared.handoff_id;
    await this.openMoves.note(conversationId, this.handoffId);
    return prepared;
  }

  private async openManaged(prepared: RuntimeHandoffStatus): Promise<HandoffWorkspace> {
    const { forge_project_id: projectId, source_transport: transport } = prepared;
    if (this.ground.provider !== 'vostrel') throw new Error('Source storage is unavailable.');
    // The service picks the project and the transport in its answer to `prepare`. Both are checked
    // before a credential with write access is requested for that project.
    if (typeof projectId !== 'string') {
      throw new Error('The backend did not bind a managed project to this handoff.');
    }
    if (transport !== 'forgejo') {
      throw new Error('The handoff source selection changed. Retry the move.');
    }
    return openVostrelGitWorkspace(this.options, {
      conversationId: this.request.conversationId,
      projectPath: this.ground.checkout,
      projectId,
      scope: 'write',
      account: this.account,
      getAccessToken: this.managedToken,
    });
  }

  private async save(
    workspace: HandoffWorkspace,
    { forge_project_id }: RuntimeHandoffStatus,
    identity: GitHubPreparation['identity'],
  ): Promise<{ revision: HandoffRevision; secrets: ProjectSecretFile[] }> {
    const { transport } = workspace.host;
    // Has to come before the branch is saved, because an exclusion that is set after the push
    // can't keep a file out of it.
    if (transport === 'forgejo') await excludeSensitivePathsFromGit(workspace);
    // Collected before the push and compared after it. A private file that changes during the push
    // therefore stops the move, instead of reaching the cloud in a state that doesn't fit the
    // pushed code.
    const secrets = await collectProjectSecrets(workspace);
    const revision = await saveCurrentBranchAndPush(workspace, {
      base: this.ground.context.baseBranch,
      identity,
      assertCurrent: this.account.assertSame,
    });
    await this.ground.assertCurrent();
    await assertProjectSecretsUnchanged(workspace, secrets);
    const isManaged = transport === 'forgejo';
    // Describes what was handed over. The pushed commit serves as `base_sha`, and the project and
    // account IDs are added only for `forgejo`. The private files are stored as the result of
    // `secretBaseline`.
    const state: HandoffSourceState = {
      source_transport: transport,
      ...(isManaged && {
        forge_project_id: forge_project_id ?? undefined,
        managed_account_id: this.account.id ?? undefined,
      }),
      source_handoff_id: this.handoffId ?? '',
      project: this.ground.checkout,
      base_sha: revision.sha,
      revision,
      secrets: secretBaseline(secrets),
    };
    const { apiBaseUrl, gitStateDirectory } = this.options;
    const file = statePath(gitStateDirectory, apiBaseUrl, this.request.conversationId);
    // Written before the commit request. If writing fails, the service hasn't yet been asked to
    // complete the handoff, which can still be canceled.
    await writeHandoffRecord(gitStateDirectory, file, state);
    return { revision, secrets };
  }

  private async commit(
    revision: HandoffRevision,
    secrets: ProjectSecretFile[],
    preview: PortablePreviewConfig | null,
  ): Promise<RuntimeHandoffStatus> {
    // The last check before the service takes over: after the commit request, a change in the
    // basis can no longer stop the move from this side.
    await this.ground.assertCurrent();
    const accessToken = await this.account.token('Sign in before completing the source handoff.');
    const path = `${getHandoffApiPath(this.request.conversationId)}/commit-git`;
    const answer = await callHandoffService(this.options.apiBaseUrl, path, {
      operation: 'Source handoff commit',
      method: 'POST',
      accessToken,
      body: {
        handoff_id: this.handoffId,
        revision,
        project_secrets: secrets,
        preview_config: preview,
      },
    });
    const committed = getHandoffStatus(answer);
    // Without a readable status the outcome is uncertain, so this throws and leaves it to
    // `recover` to ask the service.
    if (committed) return committed;
    throw new Error(
      runtimeHandoffErrorMessage(answer.body, 'Could not complete the source handoff.'),
    );
  }
}

/** The checkouts whose chats are being handed over. Each checkout can have only one handoff at a time. */
export type CheckoutsBeingHandedOver = Set<string>;

/**
 * Hands a chat over to the cloud, together with the code in its checkout. Returns an error if the checkout is already
 * being handed over.
 */
export async function moveChatToCloud(
  options: RuntimeHandoffIpcOptions,
  request: RuntimeHandoffStartRequest,
  busyCheckouts: CheckoutsBeingHandedOver,
  unfinishedHandoffs: UnfinishedHandoffs,
): Promise<RuntimeHandoffStartAnswer> {
  let busyFolder = resolve(request.projectPath);
  if (!options.isProjectRootRegistered(busyFolder))
    return { success: false, error: NOT_REGISTERED };
  if (busyCheckouts.has(busyFolder)) return { success: false, error: IN_PROGRESS };
  // There is no `await` between the test and this line, so two simultaneous requests for the same
  // folder can't both get past the test.
  busyCheckouts.add(busyFolder);
  // Called with the chat's actual checkout, which may be another folder than the requested one.
  const reserveCheckout = (checkout: string) => {
    // Swaps the reservation. If `/work/a` was requested but the chat uses `/work/b`, then
    // `/work/a` is released and `/work/b` is taken. If `/work/b` is already taken, this throws
    // before `busyFolder` changes, so the `finally` block releases `/work/a` and not the other
    // handoff's folder.
    if (checkout === busyFolder) return;
    if (busyCheckouts.has(checkout)) throw new Error(IN_PROGRESS);
    busyCheckouts.delete(busyFolder);
    busyCheckouts.add(checkout);
    busyFolder = checkout;
  };
  // Stays undefined if the account can't be opened. Then there is nothing to recover and no record
  // to end.
  let move: CloudHandoff | undefined;
  try {
    const signInFirst = 'Authentication is required to continue in cloud.';
    const account = await getSignedInAccountOrThrow(options, signInFirst);
    move = new CloudHandoff(options, request, account, reserveCheckout, unfinishedHandoffs);
    const handoff = await move.run();
    move.isSettled = true;
    return { success: true, handoff, warnings: move.warnings };
  } catch (error) {
    // `recover` also updates `isSettled`, which the `finally` block reads afterwards. A success
    // that it finds is answered like a normal one, and the original error is dropped.
    const handoff = move?.handoffId ? await move.recover() : null;
    if (move && handoff) return { success: true, handoff, warnings: move.warnings };
    return { success: false, error: getErrorMessage(error) };
  } finally {
    busyCheckouts.delete(busyFolder);
    // `isSettled` is null if the handoff failed before it saved a record. An existing record then belongs to an earlier
    // handoff, and must be kept.
    if (move && move.isSettled !== null) {
      await unfinishedHandoffs.end(request.conversationId, move.isSettled);
    }
  }
}
