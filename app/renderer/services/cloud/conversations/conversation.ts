import type { ModelSelection } from '../credentials/model-selection';

export type ConversationStatus = 'active' | 'archived' | 'deleted';

/** The desktop or sandbox that does a conversation's work. */
export interface HostRuntime {
  location?: 'local' | 'cloud';
  /** "connected", "offline", "unknown" and others. */
  status?: string;
  device_id?: string | null;
  device_name?: string | null;
  runtime_id?: string | null;
  workspace_path?: string | null;
  [field: string]: unknown;
}

export interface RuntimeAccess {
  placement?: 'device' | 'cloud' | 'transitioning';
  can_submit?: boolean;
  /** What may help while nothing can be sent, such as "refresh_host". */
  available_actions?: string[];
  /** "runtime_offline", "workspace_binding_required" and others. */
  block_reason?: string | null;
  [field: string]: unknown;
}

export interface Conversation {
  id: string;
  title: string | null;
  project_id: string | null;
  status: ConversationStatus;
  /** Its owner. */
  user_id?: string;
  access_role?: 'host' | 'collaborator';
  is_shared?: boolean;
  host_runtime?: HostRuntime | null;
  runtime_access?: RuntimeAccess | null;
  lineage?: { relationship?: string; parent_conversation_id?: string | null } | null;
  model_selection?: ModelSelection | null;
  default_coding_executor?: string | null;
  metadata?: Readonly<Record<string, unknown>> | null;
  updated_at?: string;
  last_message_at?: string | null;
  last_user_prompt_preview?: string | null;
  /** Whose computer does the work, where others see the chat too. */
  host_profile?: {
    user_id?: string | null;
    email?: string | null;
    display_name?: string | null;
    avatar_url?: string | null;
  } | null;
  [field: string]: unknown;
}

export const isSubagentConversation = (conversation: Conversation): boolean =>
  conversation.lineage?.relationship === 'subagent';

/** The conversation that the user sees in the sidebar: an agent's own one belongs to its parent. */
export function rootConversationId(conversation: Conversation | null | undefined): string | null {
  if (!conversation) return null;
  return isSubagentConversation(conversation)
    ? (conversation.lineage?.parent_conversation_id ?? null)
    : conversation.id;
}
