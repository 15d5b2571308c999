/*
 * Answers where a conversation's agents work and who takes part in it, and moves a conversation to
 * another checkout. Lookups of the host and the checkout first go to the root conversation, so a
 * subagent shares its parent's place, while `moveHost` changes exactly the row whose ID it gets.
 * It keeps no state: each call reads the stores again.
 */
import type { ConversationDirectory } from '../conversation-actor';
import type { Checkout } from '../projects/checkout-store';
import type { ProjectStore } from '../projects/project-store';
import type { ConversationRecordBuilder } from './conversation-records';
import type { ConversationRow, ConversationStore } from './conversation-store';

export function createConversationDirectory(
  conversations: ConversationStore,
  projects: ProjectStore,
  records: ConversationRecordBuilder,
): Omit<ConversationDirectory, 'restoreFromArchive'> {
  /**
   * Returns the conversation that determines on which computer and in which checkout an agent works. For a subagent,
   * this is the parent conversation.
   */
  function placeOf(id: string): ConversationRow | null {
    const row = conversations.conversation(id);
    return row && conversations.root(row);
  }

  // A stored binding wins. Without one, the project's checkout on the host's chosen computer is
  // used if it exists. A chat with neither a binding nor a project has no checkout.
  function checkoutOf(row: ConversationRow): Checkout | null {
    if (row.execution_binding_id) return projects.checkout(row.execution_binding_id);
    if (!row.project_id) return null;
    const checkouts = projects.checkoutsOf(row.project_id, row.host_id);
    return checkouts.find(({ device_id }) => device_id === row.host_device_id) ?? null;
  }

  return {
    host(id) {
      const row = placeOf(id);
      if (!row) return null;
      const device = row.host_device_id ? projects.device(row.host_id, row.host_device_id) : null;
      return {
        userId: row.host_id,
        originRuntimeId: device?.origin_runtime_id ?? null,
        isArchived: row.status === 'archived',
        permissionMode: row.permission_mode,
      };
    },

    parent: (id) => conversations.conversation(id)?.parent_id ?? null,

    audience(id) {
      const row = conversations.conversation(id);
      return row ? records.participants(row) : [];
    },

    moveHost(userId, id, checkoutBindingId) {
      const row = conversations.conversation(id);
      const checkout = projects.checkout(checkoutBindingId);
      // A missing conversation or checkout is refused here too, because its `undefined` owner
      // differs from the user's ID.
      if (row?.host_id !== userId || checkout?.account_id !== userId) return false;
      if (checkout.project_id !== row.project_id) return false;
      // The `git` entry can hold worktree paths that exist only on the old computer, so a move to
      // another computer drops it and keeps all other metadata.
      const { git, ...metadata } = JSON.parse(row.metadata);
      const sameComputer = checkout.device_id === row.host_device_id;
      conversations.update(id, {
        host_device_id: checkout.device_id,
        execution_binding_id: checkout.id,
        metadata: JSON.stringify(sameComputer && git ? { ...metadata, git } : metadata),
      });
      return true;
    },

    checkout(id) {
      const row = placeOf(id);
      const checkout = row && checkoutOf(row);
      return checkout
        ? {
            projectId: checkout.project_id,
            projectPath: checkout.local_path,
            checkoutId: checkout.id,
          }
        : null;
    },
  };
}
