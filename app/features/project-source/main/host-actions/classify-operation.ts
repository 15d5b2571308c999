import {
  HostActionActorRole,
  type HostActionRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { CollaboratorAction } from '../../../../../base/common/collaborator-permissions';
import type { AllOrStagedChanges } from '../../../../../base/node/git';
import { getTextOrEmpty } from './host-operation';

const ACTIONS = new Map<string, CollaboratorAction>(
  Object.entries({
    'git.status': 'read',
    'git.diff': 'read',
    'git.diff_list': 'read',
    'git.diff_file': 'read',
    'git.diff_status': 'read',
    'git.context': 'read',
    'git.branches': 'read',
    'git.action_view': 'read',
    'repository.pr.list': 'read',
    'repository.pr.details': 'read',
    'repository.pr.files': 'read',
    'github.pr.get': 'read',
    'github.pr.merge_state': 'read',
    'project.file.stat': 'read',
    'project.file.read_chunk': 'read',
    'git.stage_file': 'record',
    'git.commit': 'record',
    'git.revert_file': 'change_checkout',
    'git.switch_branch': 'change_checkout',
    'git.push': 'change_checkout',
    'git.fetch': 'change_checkout',
    'git.pull': 'change_checkout',
    'project.ensure_coding_worktree': 'find_place',
    'project.provision_worktree': 'make_place',
    'project.manage_conversation_worktree': 'choose_place',
    // The operations of `git.action` are listed separately, because not all of them need the same permission.
    'git.action:commit': 'record',
    'git.action:commit-staged': 'record',
    'git.action:push': 'change_checkout',
  }),
);

/** Returns the permission that a collaborator needs for an operation. */
export function getRequiredPermission({
  operationName,
  payload = {},
}: HostActionRequest): CollaboratorAction {
  const action = operationName === 'git.action' ? `:${getTextOrEmpty(payload, 'operation')}` : '';
  return ACTIONS.get(operationName + action) ?? 'other';
}

/** Returns which changes an operation commits, or null if it commits none. */
export function getChangesToCommit({
  operationName,
  payload = {},
}: HostActionRequest): AllOrStagedChanges | null {
  if (operationName === 'git.commit' || operationName === 'github.pr.create') return 'all';
  if (operationName !== 'git.action') return null;
  const action = getTextOrEmpty(payload, 'operation');
  if (action === 'commit-staged') return 'staged';
  if (!['commit', 'push', 'create-pr'].includes(action)) return null;
  const isPushed = action !== 'commit' || payload.isPushedNext === true;
  // An action that only commits ignores the decision to leave files uncommitted.
  return isPushed && payload.includesUncommittedFiles === false ? null : 'all';
}

/** Returns whether an operation pushes the branch, so that others can read it. */
export function isPushingBranch({ operationName, payload = {} }: HostActionRequest): boolean {
  if (operationName === 'git.push' || operationName === 'github.pr.create') return true;
  return (
    operationName === 'git.action' &&
    ['push', 'create-pr'].includes(getTextOrEmpty(payload, 'operation'))
  );
}

/**
 * Returns the ID of the collaborator who requests an operation, or null for the host. An agent's request counts as a
 * request of the prompt's author: if a collaborator wrote the prompt, the agent has only the collaborator's
 * permissions.
 */
export function getRequestingCollaborator({
  actorRole,
  actorUserId,
  payload = {},
}: HostActionRequest): string | null {
  if (actorRole !== HostActionActorRole.HOST) return actorUserId || 'unknown';
  const author = getTextOrEmpty(payload, 'turnAuthorId');
  return author && author !== actorUserId ? author : null;
}
