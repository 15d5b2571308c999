import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { SharedRequests } from '../../../../../base/common/single-flight';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import {
  findReasonCheckoutIsUnusable,
  isChatWorktree,
  isCollaboratorWorktree,
  markWorktreeAsCreatedForCollaborator,
  repairCheckoutAfterPowerCut,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { ConversationGitMetadata } from '../../contract/git-context';
import { closedPrStartPoint } from '../merged-work/closed-pr-start-point';
import { withConversationGitMetadataLock } from '../workspace/actions/conversation-metadata';
import {
  contextToMetadata,
  fetchConversationForWorktreeReconciliation,
} from '../workspace/git-context';
import type { GitContextService } from '../workspace/observation/git-context-service';
import {
  activateConversationWorktree,
  type WorktreeActivation,
} from '../workspace/worktrees/activate-worktree';
import {
  type AssignedWorktree,
  assignWorktreeToConversation,
  type WorktreeAssignmentStore,
} from '../workspace/worktrees/bind-worktree';
import { isChatAllowedToChangeFiles } from '../workspace/worktrees/chat-write-access';
import { type Checkout, findCheckout } from '../workspace/worktrees/checkout';
import {
  assertMetadataFitsSizeLimit,
  rememberLeftCheckout,
} from '../workspace/worktrees/checkout-history';
import { readHead } from '../workspace/worktrees/copy-checkout-state';
import {
  createOrRepairWorktree,
  provisionOwnerHostedWorktree,
} from '../workspace/worktrees/create-worktree';
import { createWorktreeNotesForAgent } from '../workspace/worktrees/describe-files';
import type { MoveServices } from '../workspace/worktrees/move-conversation';
import {
  getRequiredText,
  getTextOrEmpty,
  type HostOperation,
  HostOperationError,
  invalidArgument,
} from './host-operation';
import { UnboundWorktrees } from './unbound-worktrees';

export interface WorktreeOperationServices extends MoveServices {
  gitContextService: Pick<GitContextService, 'pullRequests'>;
  /** Returns whether agents may work in a folder. Asks the cloud service if the folder isn't trusted yet. */
  authorizeProjectRoot: (path: string) => Promise<boolean>;
}

async function repositoryFolder(
  root: string,
  conversation: ConversationRecord,
  { authorizeProjectRoot }: WorktreeOperationServices,
): Promise<string> {
  const { repo_root: projectFolder, mode } = conversation.metadata?.git ?? {};
  const isUsable = !findReasonCheckoutIsUnusable(root, mode === 'worktree');
  if (isUsable || !projectFolder) return root;
  return (await authorizeProjectRoot(projectFolder)) ? projectFolder : root;
}

async function readConversation(
  id: string,
  { conversations }: MoveServices,
): Promise<ConversationRecord> {
  const conversation = await conversations.fetchConversationForPromptContext(id);
  if (conversation) return conversation;
  throw new Error('Conversation checkout could not be confirmed.');
}

const createGitMetadata = (
  { path, mode, branch, repoRoot }: Checkout,
  baseBranch: string | null | undefined,
): ConversationGitMetadata => ({
  mode,
  resolved_project_path: path,
  repo_root: repoRoot,
  worktree_path: mode === 'worktree' ? path : null,
  branch,
  base_branch: baseBranch ?? null,
  updated_at: new Date().toISOString(),
});

/**
 * Changes the checkout in which a conversation works. Stores it on this computer and in the cloud service, or in
 * neither of them if one fails.
 */
async function selectCheckout(
  conversation: ConversationRecord,
  checkout: Checkout,
  services: MoveServices,
  baseBranch?: string | null,
): Promise<ConversationRecord> {
  const { conversations, folders, isProjectRootRegistered, registerProjectRoot } = services;
  const id = conversation.id ?? '';
  const saved = conversation.metadata?.git;
  const { path, branch } = checkout;
  const git = createGitMetadata(checkout, baseBranch ?? saved?.base_branch);
  const isOtherCheckout = saved?.resolved_project_path !== path || saved.branch !== branch;
  const worktrees = isOtherCheckout ? rememberLeftCheckout(conversation) : null;
  const patch = {
    git,
    ...(isOtherCheckout && { pull_request: null }),
    ...(worktrees && { worktrees }),
  };
  if (worktrees) assertMetadataFitsSizeLimit(conversation, patch);

  if (!isProjectRootRegistered(path)) await registerProjectRoot(path);
  const previousFolder = folders.find(id);
  folders.bind(id, path);
  const isStored = ({ metadata }: ConversationRecord) =>
    metadata?.git?.resolved_project_path === path && metadata.git.branch === branch;
  try {
    const stored = await conversations.updateConversationGitMetadata(id, { metadata: patch });
    if (isStored(stored)) return stored;
    throw new Error('Conversation checkout binding could not be confirmed.');
  } catch (error) {
    const current = await fetchConversationForWorktreeReconciliation(conversations, id).catch(
      () => {
        // The cloud service may have saved the new folder despite the error, so the cached folder can't be trusted.
        folders.forget(id);
        throw new Error(
          'Checkout selection could not be confirmed after a metadata error. Select the checkout again before continuing.',
          { cause: error },
        );
      },
    );
    if (isStored(current)) return current;
    if (previousFolder) folders.bind(id, previousFolder);
    else folders.forget(id);
    throw error;
  }
}

/**
 * Returns the metadata of a conversation in a folder without git. It doesn't have to be stored, because it is the same
 * for all conversations in this folder.
 */
const createMetadataForFolderWithoutGit = (root: string) => ({
  git: {
    mode: 'local',
    resolved_project_path: root,
    repo_root: root,
    branch: null,
    base_branch: null,
  },
});

const bindingOf = (
  conversation: ConversationRecord,
  services: WorktreeOperationServices,
): WorktreeAssignmentStore => ({
  persist: ({ repoRoot, resolvedProjectPath: path, branch, baseBranch }) =>
    selectCheckout(
      conversation,
      { mode: 'worktree', repoRoot, path, branch },
      services,
      baseBranch,
    ),
  readBack: () =>
    fetchConversationForWorktreeReconciliation(services.conversations, conversation.id ?? ''),
});

/**
 * Creates a new worktree for a conversation whose folder no longer exists. Checks out the conversation's branch, or
 * starts from the base branch if the conversation's branch no longer exists.
 */
async function restoreWorktree(
  folder: string,
  conversation: ConversationRecord,
  { branch, base_branch }: ConversationGitMetadata,
  services: WorktreeOperationServices,
): Promise<AssignedWorktree> {
  const creation = await createOrRepairWorktree(
    {
      originalProjectPath: folder,
      baseBranch: base_branch,
      requestedBranch: branch,
      createBranch: !branch || branch === 'HEAD',
    },
    services,
  );
  if (!creation.success) throw new Error(creation.error);
  return assignWorktreeToConversation(creation, bindingOf(conversation, services));
}

/**
 * Shares one result between simultaneous requests for the same folder. Most chats start in the project folder, and
 * several may need a worktree at once.
 */
const checkouts = new SharedRequests<Checkout>();

/**
 * Fails if the repository has no commit yet. Vostrel would have to create one for the worktree, which would reveal all
 * files of the host to the collaborator.
 */
async function requireCommit(folder: string): Promise<void> {
  const { commit } = await readHead(folder);
  if (!commit) {
    throw new Error(
      'This project has no commits yet. Once the host has made the first commit, collaborators can ask agents to change files.',
    );
  }
}

/** Returns the checkout in which a conversation works now, or null for a folder without git. */
async function findCurrentCheckout(
  root: string,
  folder: string,
  path: string,
  { isProjectRootRegistered }: WorktreeOperationServices,
  isForGuest: boolean,
): Promise<Checkout | null> {
  await repairCheckoutAfterPowerCut(path);
  try {
    // Simultaneous calls for the same folder share one search.
    return await checkouts.ask(`${folder}\0${path}`, () => findCheckout(folder, path));
  } catch (error) {
    const hasNoRepository = /not a git repository/i.test(getErrorMessage(error));
    if (hasNoRepository && isForGuest) {
      throw new Error(
        'Collaborators can ask agents to change files only if the project has a Git repository.',
      );
    }
    // A registered project folder may have no git repository, so this isn't an error.
    if (hasNoRepository && isProjectRootRegistered(root)) return null;
    throw error;
  }
}

/**
 * Assigns a worktree to a conversation. Uses the worktree that an earlier attempt created but couldn't assign, if there
 * is one, and otherwise creates a new one.
 */
async function activateWorktree(
  conversation: ConversationRecord,
  activation: WorktreeActivation,
  services: WorktreeOperationServices,
  unboundWorktrees: UnboundWorktrees,
): Promise<AssignedWorktree> {
  const id = conversation.id ?? '';
  const assignmentStore: WorktreeAssignmentStore = {
    ...bindingOf(conversation, services),
    // Keeps the worktree for the next attempt if it is unknown whether the conversation uses it.
    onAssignmentUncertain: (creation) => unboundWorktrees.add(id, activation, creation),
  };
  const unboundWorktree = await unboundWorktrees.take(id, activation);
  return unboundWorktree
    ? assignWorktreeToConversation(unboundWorktree, assignmentStore)
    : activateConversationWorktree(activation, { ...services, ...assignmentStore });
}

async function ensureCodingWorktree(
  root: string,
  conversation: ConversationRecord,
  services: WorktreeOperationServices,
  unboundWorktrees: UnboundWorktrees,
  isForGuest: boolean,
): Promise<{ git?: { resolved_project_path: string; repo_root: string } | null }> {
  const saved = conversation.metadata?.git;
  const folder = await repositoryFolder(root, conversation, services);
  if (!isFolder(folder)) throw new Error(`Directory does not exist: ${folder}`);
  if (
    saved?.mode === 'worktree' &&
    findReasonCheckoutIsUnusable(saved.resolved_project_path, true)
  ) {
    const restored = await restoreWorktree(folder, conversation, saved, services);
    return ensureCodingWorktree(
      restored.context.resolvedProjectPath,
      restored.conversation,
      services,
      unboundWorktrees,
      isForGuest,
    );
  }

  const currentPath = saved?.resolved_project_path || root;
  const checkout = await findCurrentCheckout(root, folder, currentPath, services, isForGuest);
  if (!checkout) return createMetadataForFolderWithoutGit(root);
  if (!isSameFolder(checkout.path, root)) {
    throw new Error(
      'Desktop checkout differs from the saved conversation checkout. Select the checkout again before coding.',
    );
  }

  const isNewCollaboratorChat = isForGuest && !saved;
  if (isNewCollaboratorChat) await requireCommit(checkout.path);
  const mayStay = !isNewCollaboratorChat && (await isChatAllowedToChangeFiles(checkout));
  const { pullRequests } = services.gitContextService;
  const freshStart =
    mayStay && saved ? await closedPrStartPoint(checkout, conversation, pullRequests) : null;
  if (mayStay && !freshStart) {
    if (saved) return { git: createGitMetadata(checkout, saved.base_branch) };
    const { metadata } = await selectCheckout(conversation, checkout, services);
    return { git: metadata?.git };
  }

  const { path: carryFrom, repoRoot } = checkout;
  const activation: WorktreeActivation = {
    projectPath: isChatWorktree(carryFrom) ? repoRoot : carryFrom,
    carryFrom,
    noCopy: isNewCollaboratorChat,
    ...(freshStart && { trunk: freshStart.baseBranch, fixedStartPoint: freshStart.commit }),
  };
  const worktree = await activateWorktree(conversation, activation, services, unboundWorktrees);
  const isOfCollaborator = isNewCollaboratorChat || (await isCollaboratorWorktree(carryFrom));
  if (isOfCollaborator)
    await markWorktreeAsCreatedForCollaborator(worktree.context.resolvedProjectPath);
  return { git: worktree.conversation.metadata?.git };
}

type ProvisionedWorktree = ConversationGitMetadata & { headSha?: string | null };

/** Creates a worktree for a collaborator's chat, with committed files only. */
async function provisionWorktree(
  root: string,
  services: MoveServices,
): Promise<ProvisionedWorktree> {
  await requireCommit(root);
  const creation = await provisionOwnerHostedWorktree(root, services);
  if (!creation.success) {
    const reason = creation.error || 'Failed to prepare workspace.';
    throw new HostOperationError(HostActionErrorCode.INTERNAL, reason);
  }
  const { context } = creation;
  await markWorktreeAsCreatedForCollaborator(context.resolvedProjectPath);
  return { ...contextToMetadata(context), headSha: context.headSha };
}

/** Creates the operations that determine in which checkout of its project a conversation works. */
export function createWorktreeOperations(
  services: WorktreeOperationServices,
): Record<string, HostOperation> {
  const unboundWorktrees = new UnboundWorktrees();
  return {
    'project.ensure_coding_worktree': ({ root, guest, request: { conversationId } }) =>
      withConversationGitMetadataLock(conversationId, async () => {
        const conversation = await readConversation(conversationId, services);
        const isForGuest = guest !== undefined;
        const codingCheckout = await ensureCodingWorktree(
          root,
          conversation,
          services,
          unboundWorktrees,
          isForGuest,
        );
        if (isForGuest || !codingCheckout.git) return codingCheckout;
        const { resolved_project_path: folder, repo_root: project } = codingCheckout.git;
        return { ...codingCheckout, note: await createWorktreeNotesForAgent(folder, project) };
      }),

    'project.manage_conversation_worktree': ({ root, payload, request: { conversationId } }) =>
      withConversationGitMetadataLock(conversationId, async () => {
        const conversation = await readConversation(conversationId, services);
        const folder = await repositoryFolder(root, conversation, services);
        const checkout = await findCheckout(folder, getTextOrEmpty(payload, 'path'), root).catch(
          (error) => {
            throw invalidArgument(getErrorMessage(error));
          },
        );
        const { metadata } = await selectCheckout(conversation, checkout, services);
        return { git: metadata?.git };
      }),

    'project.provision_worktree': async ({ root, payload, guest, request }) => {
      const project_id = getRequiredText(payload, 'projectId');
      const checkout_id = getRequiredText(payload, 'checkoutId');
      // If a guest (a collaborator) retries a request whose response was lost, reuse the worktree from the first
      // attempt.
      const conversation = guest && (await readConversation(request.conversationId, services));
      const provisioned: ProvisionedWorktree =
        conversation?.metadata?.git ?? (await provisionWorktree(root, services));
      return {
        workspace_kind: 'worktree',
        workspace_path: provisioned.resolved_project_path,
        workspace_repo_root: provisioned.repo_root,
        checkout_id,
        project_id,
        head_sha: provisioned.headSha ?? null,
        branch: provisioned.branch,
        base_branch: provisioned.base_branch,
        registration_ok: true,
      };
    },
  };
}
