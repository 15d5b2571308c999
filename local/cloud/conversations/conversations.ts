import type { Context } from 'hono';
import { z } from 'zod';
import { ORIGIN_RUNTIME_HEADER, PERMISSION_MODES } from '../../runtime-link';
import type { AccessChanges } from '../access-changes';
import { type CloudArea, type CloudEnvironment, CloudError } from '../area';
import { requireParticipant } from '../caller-checks';
import { modelSelectionSchema } from '../models/model-catalog';
import type { ProjectStore } from '../projects/project-store';
import { readBody, readQuery } from '../request-body';
import { optional } from '../request-fields';
import type { ConversationRecords, RecordServices } from './conversation-records';
import type { ConversationRow } from './conversation-store';
import { titleFromPrompt } from './conversation-title';
import { createSidebar } from './sidebar';

const LARGEST_METADATA = 16_384;

const permissionMode = z.enum(PERMISSION_MODES);

const createBody = z.object({
  project_id: optional(z.string()),
  checkout_binding_id: optional(z.string()),
  model_selection: optional(modelSelectionSchema),
  default_coding_executor: optional(z.enum(['claude', 'codex'])),
  permission_mode: optional(permissionMode),
});

const updateBody = z.object({
  title: z.string().trim().min(1).max(300).nullable().optional(),
  status: z.enum(['active', 'archived']).optional(),
  model_selection: modelSelectionSchema.optional(),
  default_coding_executor: z.enum(['claude', 'codex']).optional(),
  permission_mode: permissionMode.optional(),
});

const metadataBody = z.object({ metadata: z.record(z.string().max(100), z.unknown()) });
const pinBody = z.object({
  pinned: z.boolean(),
  expanded_project_ids: z.array(z.string()).max(100).default([]),
  pinned_project_id: optional(z.string()),
});
const operationBody = z.object({ operation_name: z.string() });
const madeFolder = z.object({
  response: z.object({
    result: z.object({
      workspace_path: z.string(),
      workspace_repo_root: optional(z.string()),
      branch: optional(z.string()),
      base_branch: optional(z.string()),
      checkout_id: optional(z.string()),
    }),
  }),
});

const whole = (fallback: number, largest: number) =>
  z.coerce
    .number()
    .int()
    .min(0)
    .default(fallback)
    .transform((n) => Math.min(n, largest));
const sidebarQuery = z.object({
  limit: whole(20, 100),
  cursor: z.string().optional(),
  pinned_project_id: z.string().optional(),
});
const listQuery = z.object({
  limit: whole(20, 100),
  offset: whole(0, Number.MAX_SAFE_INTEGER),
  status: z.enum(['active', 'archived', 'deleted', '']).default(''),
  project_id: z.string().optional(),
});

/** As long as the desktops measure it, which write every character outside ASCII as six. */
const escapedLength = (value: unknown) =>
  JSON.stringify(value).replace(/[^\0-\x7f]/g, '\\u0000').length;

export interface ConversationServices extends RecordServices {
  records: ConversationRecords;
  access: AccessChanges;
  /** Deletes the records of what else belongs to a conversation; the answer deletes the rest. */
  forget(conversationId: string): () => void;
}

/** Whose desktop does the work of a new chat, and in which folder. */
function hostFor(
  projects: ProjectStore,
  creatorId: string,
  projectId: string | null,
  checkoutBindingId: string | null,
): Pick<ConversationRow, 'host_id' | 'host_device_id' | 'execution_binding_id'> {
  if (checkoutBindingId) {
    const checkout = projects.checkout(checkoutBindingId);
    if (checkout?.account_id !== creatorId || checkout.project_id !== projectId) {
      throw new CloudError(404, 'checkout_not_found', 'This project folder is not registered.');
    }
    return {
      host_id: creatorId,
      host_device_id: checkout.device_id,
      execution_binding_id: checkout.id,
    };
  }
  const here = { host_id: creatorId, host_device_id: null, execution_binding_id: null };
  if (!projectId) return here;
  const own = projects.checkoutsOf(projectId, creatorId)[0];
  if (own) return { ...here, host_device_id: own.device_id, execution_binding_id: own.id };
  const owner = projects.owner(projectId)?.account_id;
  if (!owner || owner === creatorId) return here;
  const [hosted] = projects.checkoutsOf(projectId, owner);
  if (!hosted) {
    throw new CloudError(
      409,
      'host_files_unavailable',
      'The project’s files are not available on the host’s desktop.',
    );
  }
  // The owner's desktop first makes a working folder of its own for this chat.
  return { host_id: owner, host_device_id: hosted.device_id, execution_binding_id: null };
}

export function createConversations(services: ConversationServices) {
  const { context, projects, conversations, records, access, actors } = services;
  const { database } = context;
  const sidebar = createSidebar(conversations, records);

  function announceUpdate(row: ConversationRow) {
    const message = { type: 'conversation.updated', conversation_id: row.id, title: row.title };
    for (const userId of records.participants(row)) {
      context.publish(`chat:user:${userId}`, message);
    }
    context.publish(`chat:conversation:${row.id}`, message);
  }

  function conversationOf(c: Context<CloudEnvironment>): ConversationRow {
    const row = conversations.conversation(requireParticipant(context, c).id);
    if (!row) throw new Error('A conversation has a role but no record.');
    return row;
  }

  function hostedConversation(c: Context<CloudEnvironment>): ConversationRow {
    const row = conversationOf(c);
    if (row.host_id !== c.get('caller').userId) {
      throw new CloudError(403, 'host_only', 'Only the host can change this conversation.');
    }
    return row;
  }

  const answer = (c: Context<CloudEnvironment>, row: ConversationRow) =>
    c.json(records.record(row, c.get('caller').userId));

  function change(row: ConversationRow, changes: Partial<ConversationRow>): ConversationRow {
    const changed = conversations.update(row.id, changes) ?? row;
    announceUpdate(changed);
    return changed;
  }

  /** Deletes the conversations and whatever `andMore` deletes: all of it or nothing. */
  function deleteConversations(rows: ConversationRow[], andMore = () => {}) {
    const audiences = rows.map((row) => ({ id: row.id, people: records.participants(row) }));
    // Turns and files cannot be brought back: they end once the deletion is stored.
    const endings: (() => void)[] = database.transaction(() => {
      const begun = rows.flatMap(({ id }) => [actors.forget(id), services.forget(id)]);
      for (const { id } of rows) conversations.delete(id);
      andMore();
      return begun;
    })();
    for (const end of endings) end();
    for (const { id, people } of audiences) {
      for (const userId of people) access.conversation(userId, id, 'revoked');
    }
  }

  const area: CloudArea = {
    name: 'conversations',
    routes(app) {
      app.post('/chat/conversations', (c) => {
        const { userId } = c.get('caller');
        const body = readBody(c, createBody);
        if (body.project_id && !context.projectRole(userId, body.project_id)) {
          throw new CloudError(404, 'project_not_found', 'Project not found.');
        }
        const host = hostFor(projects, userId, body.project_id, body.checkout_binding_id);
        const row = conversations.create({
          ...host,
          project_id: body.project_id,
          model_selection: body.model_selection && JSON.stringify(body.model_selection),
          default_coding_executor: body.default_coding_executor,
          // What may happen on a desktop without a question is for its own user to say.
          permission_mode:
            host.host_id === userId ? (body.permission_mode ?? 'ask_first') : 'ask_first',
        });
        announceUpdate(row);
        return answer(c, row);
      });

      app.get('/chat/conversations', (c) => {
        const { userId } = c.get('caller');
        const query = readQuery(c, listQuery);
        const { rows, total } = conversations.list(userId, {
          ...query,
          group: query.project_id ?? null,
        });
        return c.json({ conversations: rows.map((row) => records.record(row, userId)), total });
      });

      app.get('/chat/sidebar', (c) => {
        const { userId } = c.get('caller');
        const { limit, cursor, pinned_project_id } = readQuery(c, sidebarQuery);
        const pageSize = Math.max(1, limit);
        if (cursor) return c.json(sidebar.proceed(userId, cursor, pageSize));
        const expanded = (c.req.queries('expanded_project_id') ?? []).slice(0, 100);
        return c.json(
          sidebar.read(userId, {
            expanded,
            pinnedProjectId: pinned_project_id || null,
            limit: pageSize,
          }),
        );
      });

      app.get('/chat/conversations/:id', (c) => answer(c, conversationOf(c)));

      app.patch('/chat/conversations/:id', (c) => {
        const row = hostedConversation(c);
        const { model_selection, ...changes } = readBody(c, updateBody);
        return answer(
          c,
          change(row, {
            ...changes,
            ...(model_selection ? { model_selection: JSON.stringify(model_selection) } : {}),
          }),
        );
      });

      app.delete('/chat/conversations/:id', (c) => {
        const row = conversationOf(c);
        const { userId } = c.get('caller');
        const ownsProject =
          row.project_id && context.projectRole(userId, row.project_id) === 'owner';
        if (!ownsProject) hostedConversation(c);
        deleteConversations([row]);
        return c.body(null, 204);
      });

      app.patch('/chat/conversations/:id/metadata', (c) => {
        const row = hostedConversation(c);
        const { metadata } = readBody(c, metadataBody);
        const merged = Object.fromEntries(
          Object.entries({ ...JSON.parse(row.metadata), ...metadata }).filter(
            ([, value]) => value !== null,
          ),
        );
        if (escapedLength(merged) > LARGEST_METADATA) {
          throw new CloudError(
            422,
            'metadata_too_large',
            'Conversation metadata exceeds the 16 KB limit.',
          );
        }
        return answer(c, change(row, { metadata: JSON.stringify(merged) }));
      });

      app.put('/chat/conversations/:id/pin', (c) => {
        const { id } = conversationOf(c);
        const { userId } = c.get('caller');
        const body = readBody(c, pinBody);
        if (body.pinned) conversations.pin(userId, id, body.pinned_project_id ?? '');
        else conversations.unpin(userId, id);
        return c.json(
          sidebar.read(userId, {
            expanded: body.expanded_project_ids,
            pinnedProjectId: body.pinned_project_id,
            limit: 20,
          }),
        );
      });

      app.get('/chat/conversations/:id/participants', (c) => {
        const row = conversationOf(c);
        return c.json(
          records.participants(row).flatMap((userId) => {
            const account = services.accounts.byId(userId);
            if (!account) return [];
            return [
              {
                user_id: userId,
                email: account.primary_email,
                display_name: account.display_name,
                role: userId === row.host_id ? 'host' : 'collaborator',
              },
            ];
          }),
        );
      });

      // A chat without a folder stays on the desktop that sends its first prompt.
      app.use('/agents/conversation-actors/:id/commands', async (c, next) => {
        const runtimeId = c.req.header(ORIGIN_RUNTIME_HEADER);
        if (runtimeId) {
          const row = conversationOf(c);
          const { userId } = c.get('caller');
          if (!row.host_device_id && row.host_id === userId) {
            const device = projects.deviceOfRuntime(userId, runtimeId);
            if (device) conversations.update(row.id, { host_device_id: device.device_id });
          }
        }
        await next();
      });

      // The folder that the host's desktop made for a member's chat is where its agents work from now on.
      app.use('/chat/conversations/:id/host-operations/execute', async (c, next) => {
        const asked = conversations.conversation(c.req.param('id'));
        await next();
        if (!c.res.ok || !asked) return;
        const { operation_name } = readBody(c, operationBody);
        if (operation_name !== 'project.provision_worktree') return;
        const { data } = madeFolder.safeParse(await c.res.clone().json());
        const row = conversations.conversation(asked.id);
        // A chat that has moved meanwhile finds no such folder on its new computer.
        const stayed =
          row?.host_id === asked.host_id && row.host_device_id === asked.host_device_id;
        if (!data || !stayed) return;
        const made = data.response.result;
        const checkout = made.checkout_id ? projects.checkout(made.checkout_id) : null;
        const git = {
          mode: 'worktree',
          worktree_path: made.workspace_path,
          repo_root: made.workspace_repo_root,
          resolved_project_path: made.workspace_path,
          branch: made.branch,
          base_branch: made.base_branch,
          updated_at: new Date(context.now()).toISOString(),
        };
        change(row, {
          ...(checkout?.account_id === row.host_id ? { execution_binding_id: checkout.id } : {}),
          metadata: JSON.stringify({ ...JSON.parse(row.metadata), git }),
        });
      });
    },
  };

  return {
    area,
    deleteConversations,
    /**
     * Ends a member's part in a project's chats, in one step with `leave`. The chats that he hosted stay
     * with the project, on its owner's desktop.
     */
    handOver(projectId: string, formerMemberId: string, leave: () => void) {
      const owner = projects.owner(projectId)?.account_id;
      if (!owner) throw new Error('A project has no owner.');
      const checkout = projects.checkoutsOf(projectId, owner)[0];
      const chats = conversations.ofProject(projectId);
      const hosted = chats.filter((row) => row.host_id === formerMemberId);
      const ids = (rows: ConversationRow[]) => rows.map((row) => row.id);
      // First of all: nothing that was sent to his computer may begin on the owner's.
      actors.withdraw(ids(hosted), null);
      actors.withdraw(ids(chats), formerMemberId);
      database.transaction(() => {
        leave();
        for (const row of hosted) {
          // The branch and the folders of his computer mean nothing on the owner's.
          const { git: _, ...metadata } = JSON.parse(row.metadata);
          conversations.update(row.id, {
            host_id: owner,
            host_device_id: checkout?.device_id ?? null,
            execution_binding_id: checkout?.id ?? null,
            permission_mode: 'ask_first',
            metadata: JSON.stringify(metadata),
          });
        }
      })();
      actors.followHosts();
      for (const { id } of hosted) {
        const row = conversations.conversation(id);
        if (row) announceUpdate(row);
      }
    },
    /** Names a chat after its first prompt. */
    nameAfterPrompt(conversationId: string) {
      const row = conversations.conversation(conversationId);
      if (!row || row.title !== null) return;
      const title = titleFromPrompt(actors.activity(conversationId).lastPromptPreview ?? '');
      if (title) change(row, { title });
    },
  };
}

export type Conversations = ReturnType<typeof createConversations>;
