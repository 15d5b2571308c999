/*
 * Builds the JSON records of conversations as one particular reader sees them. A record mixes two
 * rows: title, status, model and activity come from the conversation itself, while runtime,
 * checkout, permission mode and metadata come from its root, because a subagent works where its
 * parent works. Live sessions from the actors are combined with stored devices, so that a record
 * can still name the computer once its connection is gone.
 */
import type { ConversationActors } from '../conversation-actor';
import type { ProjectStore } from '../projects/project-store';
import type { CloudContext } from '../service-module';
import type { AccountStore, PublicProfile } from '../sign-in/accounts';
import type { ConversationRow, ConversationStore } from './conversation-store';

export interface RecordServices {
  context: CloudContext;
  accounts: AccountStore;
  projects: ProjectStore;
  conversations: ConversationStore;
  actors: ConversationActors;
}

const parsed = (text: string | null) => (text === null ? null : JSON.parse(text));

/**
 * Returns the address of a host's avatar. It contains the avatar's version, so that a new picture isn't hidden by a
 * cached one.
 */
const avatarAddress = (address: string, { id, avatar_version }: PublicProfile) =>
  avatar_version === null ? null : `${address}/avatars/${id}/${avatar_version}`;

interface GitMetadata {
  mode?: string;
  worktree_path?: string | null;
  resolved_project_path?: string | null;
}

/** Creates the records of conversations that are sent to clients. */
export function createConversationRecordBuilder(services: RecordServices) {
  const { context, accounts, projects, conversations, actors } = services;

  // Expects the root conversation, whose ID selects the session. Only a live session makes the
  // status `connected`. Without one, the stored device supplies the runtime's ID and generation.
  function hostRuntime(row: ConversationRow, git: GitMetadata | undefined) {
    const session = actors.runtimeOf(row.id);
    // If no device is stored, the device is looked up by the runtime that is connected at the
    // moment, so it can be unknown while the host is offline.
    const device = row.host_device_id
      ? projects.device(row.host_id, row.host_device_id)
      : session && projects.deviceOfRuntime(row.host_id, session.originRuntimeId);
    const checkout = row.execution_binding_id ? projects.checkout(row.execution_binding_id) : null;
    // A worktree path counts only in worktree mode, and is ignored in any other. The workspace
    // then falls back to the resolved project path, and last to the checkout's path.
    const worktree = git?.mode === 'worktree' ? git.worktree_path : null;
    return {
      location: 'local',
      status: session ? 'connected' : 'offline',
      device_id: device?.device_id ?? null,
      device_name: device?.name ?? null,
      runtime_id: session?.originRuntimeId ?? device?.origin_runtime_id ?? null,
      runtime_generation: session?.generation ?? device?.runtime_generation ?? null,
      workspace_path: worktree ?? git?.resolved_project_path ?? checkout?.local_path ?? null,
    };
  }

  /**
   * Returns the user's permissions for a conversation's runtime. While the host is offline, prompts are refused instead
   * of queued, because the user couldn't see that the prompts are waiting.
   */
  const runtimeAccess = (status: string) => {
    const isThere = status === 'connected';
    return {
      placement: 'device',
      can_submit: isThere,
      available_actions: isThere ? [] : ['refresh_host'],
      block_reason: isThere ? null : 'runtime_offline',
    };
  };

  /** Returns everyone who takes part in a conversation, starting with its host. */
  function participants(conversation: ConversationRow): string[] {
    // Collaborators are stored under the root's ID, so a subagent's own row would find none.
    const row = conversations.root(conversation);
    const others = row.project_id
      ? projects.members(row.project_id)
      : conversations.collaborators(row.id);
    // The set removes the host's second entry if the project's members include the host, and keeps
    // the host in first place.
    return [...new Set([row.host_id, ...others.map((other) => other.account_id)])];
  }

  return {
    participants,

    // `readerId` decides the access role and whether the host's profile is included. Hosts get
    // null instead of their own profile.
    record(row: ConversationRow, readerId: string) {
      const activity = actors.activity(row.id);
      const rootConversation = conversations.root(row);
      const metadata = JSON.parse(rootConversation.metadata);
      const shared = participants(row).length > 1;
      const hosts = row.host_id === readerId;
      const host = hosts ? null : accounts.publicProfile(row.host_id);
      // The later of this time and the row's own becomes `updated_at`. They are compared as text,
      // which gives the order in time only while both are ISO strings of the same format.
      const { lastMessageAt } = activity;
      const runtime = hostRuntime(rootConversation, metadata.git);
      return {
        id: row.id,
        title: row.title,
        status: row.status,
        project_id: row.project_id,
        user_id: row.host_id,
        access_role: hosts ? 'host' : 'collaborator',
        is_shared: shared,
        shared_with_others: shared,
        host_profile: host && {
          user_id: host.id,
          email: host.email,
          display_name: host.name,
          avatar_url: avatarAddress(context.address(), host),
        },
        host_runtime: runtime,
        runtime_access: runtimeAccess(runtime.status),
        lineage: {
          relationship: row.parent_id ? 'subagent' : 'root',
          parent_conversation_id: row.parent_id,
        },
        execution_binding_id: rootConversation.execution_binding_id,
        model_selection: parsed(row.model_selection),
        default_coding_executor: row.default_coding_executor,
        permission_mode: rootConversation.permission_mode,
        metadata,
        last_user_prompt_preview: activity.lastPromptPreview,
        last_message_at: lastMessageAt,
        created_at: row.created_at,
        updated_at:
          lastMessageAt && lastMessageAt > row.updated_at ? lastMessageAt : row.updated_at,
      };
    },
  };
}

export type ConversationRecordBuilder = ReturnType<typeof createConversationRecordBuilder>;
