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
import { type CommitExtent, listHiddenFilesInCommit } from '../../../../../base/node/git';
import type { HidingRule } from '../../../../../base/node/hidden-file';
import type { GuestView } from '../publishing/guest-view';
import {
  explainRemovedCommits,
  findCommitsToAskAbout,
  findFilesToAskAbout,
  type IsSent,
} from '../workspace/own-work/user-consent';
import { listStagedFiles } from '../workspace/own-work/user-files';
import { type Brought, findMerged, findPulled, mergedBy } from './brought-by-guest';
import { commitOf, deedOf, guestOf, isSending } from './guest-deed';
import { findGuestPlace, type GuestPlaceServices } from './guest-place';
import { type AskHost, describeOperation, type ShownByGuest } from './guest-question';
import { HostOperationError, staleState } from './host-operation';
import { verifyPullRequestDestination } from './pull-request-destination';
import type { PullRequestOperationServices } from './pull-request-operations';

/**
 * How long the host has time to answer. Slightly shorter than the cloud service's own limit, so that the collaborator
 * still gets the result.
 */
const ANSWER_WITHIN_MS = 175_000;

const refusal = (message: string) => new HostOperationError(HostActionErrorCode.FORBIDDEN, message);

/** The error if a collaborator's request refers to files of a chat that has no folder of its own yet. */
export class NoFolderYet extends HostOperationError {
  constructor() {
    super(HostActionErrorCode.FORBIDDEN, 'This chat has no folder yet.');
  }
}

function createRefusal(action: CollaboratorAction, place: ChatFolderKind): HostOperationError {
  if (place === 'elsewhere') return refusal('This folder does not belong to the chat.');
  if (place === 'none') return new NoFolderYet();
  return refusal(
    action === 'read_secret'
      ? 'Only the host can see this file.'
      : 'This chat works in the project’s own folder, where only the host can do this.',
  );
}

const hidingRuleFor =
  (place: ChatFolderKind): HidingRule =>
  (path, isIgnored) =>
    isHiddenFromCollaborator(path, place, isIgnored);

/**
 * Lists the files that a collaborator's commit would reveal to others. This includes the host's own files that were
 * copied into the chat's worktree.
 */
async function listShown(
  root: string,
  extent: CommitExtent,
  hides: HidingRule,
  isSent: IsSent,
): Promise<string[]> {
  const staged = extent === 'staged' ? await listStagedFiles(root) : undefined;
  const own = await findFilesToAskAbout(root, isSent, staged);
  return listHiddenFilesInCommit(root, extent, (path) => hides(path) || own.has(path));
}

/**
 * Lists the subjects of the host's own commits that a collaborator would push. Fails if the host has since removed some
 * of them from his branch.
 */
async function listSentCommits(root: string, isSent: IsSent): Promise<string[]> {
  const found = await findCommitsToAskAbout(root, isSent);
  const taken = explainRemovedCommits(found);
  if (taken) throw refusal(taken.error);
  return found.commits.map(({ subject }) => subject);
}

type GuestDoorServices = GuestPlaceServices &
  Pick<PullRequestOperationServices, 'isSent' | 'gitContextService'> & {
    backUp?: (conversationId: string) => Promise<void>;
  };

/** Checks which operations a collaborator may run, and asks the host if necessary. */
export class GuestDoor {
  /** The operations that the host has allowed, with the changes that he was shown. */
  private readonly allowed = new WeakMap<HostActionRequest, ShownByGuest>();

  constructor(
    private readonly services: GuestDoorServices,
    private readonly askHost: AskHost = async () => false,
  ) {}

  /**
   * Returns the folder in which a collaborator's operation may run, and what he may do there. Throws if the operation
   * isn't allowed.
   */
  async open(request: HostActionRequest): Promise<{ root: string | null; guest: GuestView }> {
    const { ruling, place, root } = await this.judge(request);
    if (ruling === 'ask' && !this.allowed.has(request)) {
      throw refusal('The host has not allowed this.');
    }
    const hides = hidingRuleFor(place);
    const { files = [], brought = null } = this.allowed.get(request) ?? {};
    const mayCommit = (path: string) => !hides(path) || files.includes(path);
    return { root, guest: { hides, mayCommit, mayBring: brought?.commit ?? null } };
  }

  /**
   * Returns whether the host may have to be asked about an operation. His answer can take minutes, so other operations
   * must not wait for it.
   */
  mayAsk = (request: HostActionRequest): boolean =>
    guestOf(request) !== null &&
    (getCollaboratorPermission(deedOf(request), 'chat_worktree') === 'ask' ||
      commitOf(request) !== null);

  /** Waits until the host has allowed the operation. Throws if he refuses it or doesn't respond. */
  async ask(request: HostActionRequest, signal: AbortSignal): Promise<void> {
    const { ruling, place, root } = await this.judge(request);
    if (!root) return;
    const extent = commitOf(request);
    const { conversationId, deadline, operationName } = request;
    const isSent = (checkout: string) => this.services.isSent(checkout, conversationId);
    const pulled = operationName === 'git.pull' ? await findPulled(request, root) : null;
    const findShown = async (): Promise<ShownByGuest> => ({
      brought: pulled ?? (await this.findMerged(request, root)),
      files: extent ? await listShown(root, extent, hidingRuleFor(place), isSent) : [],
      commits: isSending(request) ? await listSentCommits(root, isSent) : [],
    });
    const shown = await findShown();
    if (ruling !== 'ask' && shown.files.length + shown.commits.length === 0) return;
    const left = deadline ? deadline.getTime() - Date.now() : ANSWER_WITHIN_MS;
    const late = AbortSignal.timeout(Math.max(0, Math.min(left, ANSWER_WITHIN_MS)));
    const describe = (found: ShownByGuest) =>
      describeOperation(request, root, this.services.getAllowedProjectRoots(), found);
    const words = await describe(shown);
    const question = {
      conversationId,
      operationName,
      projectPath: root,
      target: '',
      reason: '',
      patch: '',
      guestId: guestOf(request) ?? '',
      ...words,
    };
    const isAllowed = await this.askHost(question, AbortSignal.any([signal, late])).catch(
      (error) => {
        if (late.aborted) return false;
        throw error;
      },
    );
    if (!isAllowed && late.aborted) throw refusal('The host did not answer. Nothing was done.');
    if (!isAllowed) throw refusal('The host did not allow this.');
    if (!isDeepStrictEqual(await describe(await findShown()), words)) {
      throw staleState('The files changed while the host was deciding. Try again.');
    }
    this.allowed.set(request, shown);
  }

  private async findMerged(request: HostActionRequest, root: string): Promise<Brought | null> {
    const { gitContextService, backUp } = this.services;
    const { conversationId, operationName, payload = {} } = request;
    const { pullRequests } = gitContextService;
    if (mergedBy(request) === null || !pullRequests) return null;
    await verifyPullRequestDestination(root, operationName, payload, async () =>
      backUp?.(conversationId),
    );
    return findMerged(request, root, pullRequests);
  }

  private async judge(request: HostActionRequest) {
    const action = deedOf(request);
    const found = await findGuestPlace(request, this.services);
    const ruling = getCollaboratorPermission(action, found.place);
    if (ruling === 'refuse') throw createRefusal(action, found.place);
    return { ruling, ...found };
  }
}
