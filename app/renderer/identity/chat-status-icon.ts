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
  /** None while the chat runs. */
  icon: LucideIcon | null;
  tone: 'primary' | 'success' | 'muted' | 'default';
  label: string;
  isBusy: boolean;
}

interface PullRequest {
  state?: string;
  number?: number;
}

const still = (icon: LucideIcon, tone: ChatStatus['tone'], label: string): ChatStatus => ({
  icon,
  tone,
  label,
  isBusy: false,
});

function pullRequestStatus({ state, number }: PullRequest): ChatStatus {
  if (state === 'MERGED') return still(GitMerge, 'primary', `PR #${number} merged`);
  if (state === 'OPEN') return still(GitPullRequest, 'success', `PR #${number} open`);
  return still(GitPullRequest, 'muted', `PR #${number} ${state?.toLowerCase() ?? ''}`.trim());
}

/** What a chat is about at the moment. */
export function chatStatusIcon(
  conversation: Pick<Conversation, 'project_id' | 'is_shared' | 'access_role' | 'metadata'>,
  isBusy: boolean,
): ChatStatus {
  if (isBusy) return { icon: null, tone: 'primary', label: 'Running', isBusy };
  const { project_id, is_shared, access_role, metadata } = conversation;
  if (!project_id && (is_shared || access_role === 'collaborator')) {
    return still(Users, 'primary', 'Shared conversation');
  }
  if (metadata?.pull_request) return pullRequestStatus(metadata.pull_request as PullRequest);
  if (metadata?.git) return still(GitBranch, 'default', 'Has git context');
  return still(MessageSquare, 'default', 'Chat');
}
