import { isDeepStrictEqual } from 'node:util';
import {
  HostActionErrorCode,
  type HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  type ChatFolderKind,
  type CollaboratorAction,
  getCollaboratorPermission,
  isHiddenFromCollaborator,
} from '../../../../../base/common/collaborator-permissions';
import { type AllOrStagedChanges, listHiddenFilesInNextCommit } from '../../../../../base/node/git';
import type { FileHidingRule } from '../../../../../base/node/hidden-file';
import type { CollaboratorAccess } from '../publishing/collaborator-access';
import {
  createFailureIfUserRemovedCommits,
  findUserCommitsNeedingPushConsent,
  findUserFilesNeedingCommitConsent,
  type IsSentToExternalHost,
} from '../workspace/own-work/user-consent';
import { listStagedFiles } from '../workspace/own-work/user-files';
import {
  getChangesToCommit,
  getRequestingCollaborator,
  getRequiredPermission,
  isPushingBranch,
} from './classify-operation';
import {
  type AskHostToAllowAction,
  describeOperationForApproval,
  type HostQuestion,
  type OperationEffects,
} from './describe-operation';
import { HostOperationError, staleState } from './host-operation';
import {
  fetchIncomingChanges,
  type IncomingChanges,
  mergedBy,
  previewMerge,
} from './incoming-changes';
import { verifyPullRequestDestination } from './pull-request-destination';
import type { PullRequestOperationServices } from './pull-request-operations';
import {
  type CollaboratorFolderServices,
  findFolderForCollaboratorRequest,
} from './requested-folder';

/**
 * The time that the host, the user of this computer, has to answer a question. It is slightly shorter than the cloud
 * service's own limit, so that the collaborator still gets the result.
 */
const HOST_ANSWER_TIMEOUT_MS = 175_000;

const refusal = (message: string) => new HostOperationError(HostActionErrorCode.FORBIDDEN, message);

/** The error if a collaborator's request refers to files of a chat that has no folder of its own yet. */
export class ChatWithoutFolderError extends HostOperationError {
  constructor() {
    super(HostActionErrorCode.FORBIDDEN, 'This chat has not changed any files yet.');
  }
}

function createRefusal(action: CollaboratorAction, place: ChatFolderKind): HostOperationError {
  if (place === 'elsewhere') return refusal('This folder does not belong to the chat.');
  if (place === 'none') return new ChatWithoutFolderError();
  return refusal(
    action === 'read_secret'
      ? 'Only the host can see this file.'
      : 'Only the host can do this, because the chat works in the host’s project folder.',
  );
}

const hidingRuleFor =
  (place: ChatFolderKind): FileHidingRule =>
  (path, isIgnored) =>
    isHiddenFromCollaborator(path, place, isIgnored);

/**
 * Lists the private files of this computer's user that a collaborator's commit would reveal to others. This includes
 * files that were copied into the chat's worktree.
 */
async function listRevealedFiles(
  root: string,
  extent: AllOrStagedChanges,
  hides: FileHidingRule,
  isSent: IsSentToExternalHost,
): Promise<string[]> {
  const staged = extent === 'staged' ? await listStagedFiles(root) : undefined;
  const hostsFiles = await findUserFilesNeedingCommitConsent(root, isSent, staged);
  return listHiddenFilesInNextCommit(root, extent, (path) => hides(path) || hostsFiles.has(path));
}

/**
 * When a collaborator pushes, the push may also send commits of this computer's user. Returns the subjects of these
 * commits. Throws an error if the user's branch no longer contains one of them.
 */
async function listSentCommits(root: string, isSent: IsSentToExternalHost): Promise<string[]> {
  const userCommits = await findUserCommitsNeedingPushConsent(root, isSent);
  const removedCommitsFailure = createFailureIfUserRemovedCommits(userCommits);
  if (removedCommitsFailure) throw refusal(removedCommitsFailure.error);
  return userCommits.commits.map(({ subject }) => subject);
}

type GuestDoorServices = CollaboratorFolderServices &
  Pick<PullRequestOperationServices, 'isSent' | 'gitContextService'> & {
    backUp?: (conversationId: string) => Promise<void>;
  };

/** Checks which operations a collaborator may run. If necessary, asks the host, who is the user of this computer. */
export class CollaboratorPermissions {
  private readonly allowed = new WeakMap<HostActionRequest, OperationEffects>();

  constructor(
    private readonly services: GuestDoorServices,
    private readonly askHost: AskHostToAllowAction = async () => false,
  ) {}

  /**
   * Returns the folder in which a collaborator's operation may run, and what the collaborator may do there. Throws if
   * the operation isn't allowed.
   */
  async open(
    request: HostActionRequest,
  ): Promise<{ root: string | null; guest: CollaboratorAccess }> {
    const { ruling, place, root } = await this.judge(request);
    if (ruling === 'ask' && !this.allowed.has(request)) {
      throw refusal(
        'This action requires the approval of the person who hosts this chat. Try again to send a request.',
      );
    }
    const hides = hidingRuleFor(place);
    const { files = [], incomingChanges = null } = this.allowed.get(request) ?? {};
    const mayCommit = (path: string) => !hides(path) || files.includes(path);
    return { root, guest: { hides, mayCommit, mergeableCommit: incomingChanges?.commit ?? null } };
  }

  /**
   * Returns whether an operation might need the permission of the host, who is the user of this computer. The host's
   * answer can take minutes, so other operations must not wait for it.
   */
  mayAsk = (request: HostActionRequest): boolean =>
    getRequestingCollaborator(request) !== null &&
    (getCollaboratorPermission(getRequiredPermission(request), 'chat_worktree') === 'ask' ||
      getChangesToCommit(request) !== null);

  /**
   * Waits until the host, who is the user of this computer, has allowed the operation. Throws if the host refuses it or
   * doesn't answer.
   */
  async ask(request: HostActionRequest, signal: AbortSignal): Promise<void> {
    const { ruling, place, root } = await this.judge(request);
    if (!root) return;
    const extent = getChangesToCommit(request);
    const { conversationId, operationName } = request;
    const isSent = (checkout: string) => this.services.isSent(checkout, conversationId);
    const pulled = operationName === 'git.pull' ? await fetchIncomingChanges(request, root) : null;
    const findEffects = async (): Promise<OperationEffects> => ({
      incomingChanges: pulled ?? (await this.findMerged(request, root)),
      // Lists the commits first, because this asks the git host which branches it has. The check of the files needs the
      // answer, too.
      commits: isPushingBranch(request) ? await listSentCommits(root, isSent) : [],
      files: extent ? await listRevealedFiles(root, extent, hidingRuleFor(place), isSent) : [],
    });
    const effects = await findEffects();
    const revealsHostsWork = effects.files.length > 0 || effects.commits.length > 0;
    if (ruling !== 'ask' && !revealsHostsWork) return;

    const describe = (currentEffects: OperationEffects) =>
      describeOperationForApproval(
        request,
        root,
        this.services.getAllowedProjectRoots(),
        currentEffects,
      );
    const description = await describe(effects);
    const question = {
      conversationId,
      operationName,
      projectPath: root,
      target: '',
      reason: '',
      patch: '',
      guestId: getRequestingCollaborator(request) ?? '',
      ...description,
    };
    await this.waitForPermission(question, request.deadline, signal);

    const currentDescription = await describe(await findEffects());
    if (!isDeepStrictEqual(currentDescription, description)) {
      throw staleState(
        'The files or commits changed before the person who hosts this chat answered the permission request. Try again.',
      );
    }
    this.allowed.set(request, effects);
  }

  private async waitForPermission(
    question: HostQuestion,
    deadline: Date | undefined,
    signal: AbortSignal,
  ): Promise<void> {
    const remainingMs = deadline ? deadline.getTime() - Date.now() : HOST_ANSWER_TIMEOUT_MS;
    const timeoutSignal = AbortSignal.timeout(
      Math.max(0, Math.min(remainingMs, HOST_ANSWER_TIMEOUT_MS)),
    );
    let isAllowed = false;
    try {
      isAllowed = await this.askHost(question, AbortSignal.any([signal, timeoutSignal]));
    } catch (error) {
      if (!timeoutSignal.aborted) throw error;
    }
    if (isAllowed) return;
    throw refusal(
      timeoutSignal.aborted
        ? 'The host did not respond, so nothing was changed.'
        : 'The host declined this request.',
    );
  }

  private async findMerged(
    request: HostActionRequest,
    root: string,
  ): Promise<IncomingChanges | null> {
    const { gitContextService, backUp } = this.services;
    const { conversationId, operationName, payload = {} } = request;
    const { pullRequests } = gitContextService;
    if (mergedBy(request) === null || !pullRequests) return null;
    await verifyPullRequestDestination(root, operationName, payload, async () =>
      backUp?.(conversationId),
    );
    return previewMerge(request, root, pullRequests);
  }

  private async judge(request: HostActionRequest) {
    const action = getRequiredPermission(request);
    const requestedFolder = await findFolderForCollaboratorRequest(request, this.services);
    const ruling = getCollaboratorPermission(action, requestedFolder.place);
    if (ruling === 'refuse') throw createRefusal(action, requestedFolder.place);
    return { ruling, ...requestedFolder };
  }
}
