import type { ModelSelection } from '../credentials/model-selection';

export type ConversationStatus = 'active' | 'archived' | 'deleted';

/** The computer or cloud sandbox on which a chat's agents work. */
export interface HostRuntime {
  location?: 'local' | 'cloud';
  /** The state of the connection between the computer or sandbox and the cloud service, such as `offline`. */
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
  /** Names of actions that may help if the user can't send prompts, such as `refresh_host`. */
  available_actions?: string[];
  /** Why the user can't send prompts, such as `runtime_offline` or `workspace_binding_required`. */
  block_reason?: string | null;
  [field: string]: unknown;
}

export interface Conversation {
  id: string;
  title: string | null;
  project_id: string | null;
  status: ConversationStatus;
  /** The ID of the chat's owner. */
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
  /** The person on whose computer the agents of a shared chat work. */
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

/** Returns the ID under which the sidebar lists the chat. For a subagent's chat, this is the ID of the parent chat. */
export function rootConversationId(conversation: Conversation | null | undefined): string | null {
  if (!conversation) return null;
  return isSubagentConversation(conversation)
    ? (conversation.lineage?.parent_conversation_id ?? null)
    : conversation.id;
}
