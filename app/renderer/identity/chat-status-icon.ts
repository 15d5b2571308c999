/*
 * Chooses the icon, tone and label that represent a chat. The first matching case wins: running,
 * shared without a project, pull request, git context, plain chat. Only the running case has no
 * icon.
 */
import {
  GitBranch,
  GitMerge,
  GitPullRequest,
  type LucideIcon,
  MessageSquare,
  Users,
} from 'lucide-react';
import type { Conversation } from '../services/cloud/conversations/conversation';

export interface ChatStatus {
  /** The icon for the chat's state. Null while the chat is running. */
  icon: LucideIcon | null;
  tone: 'primary' | 'success' | 'muted' | 'default';
  label: string;
  isBusy: boolean;
}

interface PullRequest {
  state?: string;
  number?: number;
}

const createIdleStatus = (
  icon: LucideIcon,
  tone: ChatStatus['tone'],
  label: string,
): ChatStatus => ({
  icon,
  tone,
  label,
  isBusy: false,
});

/**
 * Any state other than MERGED and OPEN gets the muted look: CLOSED with number 12 becomes “PR #12
 * closed”. Without a state, trimming leaves “PR #12”.
 */
function pullRequestStatus({ state, number }: PullRequest): ChatStatus {
  if (state === 'MERGED') return createIdleStatus(GitMerge, 'primary', `PR #${number} merged`);
  if (state === 'OPEN') return createIdleStatus(GitPullRequest, 'success', `PR #${number} open`);
  return createIdleStatus(
    GitPullRequest,
    'muted',
    `PR #${number} ${state?.toLowerCase() ?? ''}`.trim(),
  );
}

/** Returns the icon and label for a chat's current state. */
export function chatStatusIcon(
  conversation: Pick<Conversation, 'project_id' | 'is_shared' | 'access_role' | 'metadata'>,
  isBusy: boolean,
): ChatStatus {
  if (isBusy) return { icon: null, tone: 'primary', label: 'Running', isBusy };
  const { project_id, is_shared, access_role, metadata } = conversation;
  // A shared chat that belongs to a project skips this case and shows its pull request or git
  // state instead.
  if (!project_id && (is_shared || access_role === 'collaborator')) {
    return createIdleStatus(Users, 'primary', 'Shared conversation');
  }
  // Must come before the check for git, or a chat with both would never show its pull request.
  if (metadata?.pull_request) return pullRequestStatus(metadata.pull_request as PullRequest);
  if (metadata?.git) return createIdleStatus(GitBranch, 'default', 'Has git context');
  return createIdleStatus(MessageSquare, 'default', 'Chat');
}
