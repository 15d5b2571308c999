/*
 * Serves the HTTP routes with which clients create, list, read, change, pin and delete
 * conversations. A handler first finds the row through `conversationOf` or `hostedConversation`,
 * then validates the input, and leaves changes that others must hear about to the editor's
 * functions. Most answers are records built for the caller, so the same chat can look different to
 * two users. Pins belong to an account, and are therefore written directly to the store.
 */
import { createHash } from 'node:crypto';
import type { Context, Hono } from 'hono';
import { z } from 'zod';
import { getPermissionMode } from '../../../base/common/collaborator-permissions';
import { PERMISSION_MODES } from '../../runtime-link';
import { modelSelectionSchema } from '../models/model-catalog';
import { readBody, readQuery } from '../request-body';
import { optional } from '../request-fields';
import { type CloudEnvironment, CloudError } from '../service-module';
import type { ConversationEditor, ConversationServices } from './conversation-changes';
import type { ConversationRow } from './conversation-store';
import { chooseHostForNewChat, createCheckoutPresenceCheck } from './new-chat-host';
import type { ConversationLookup } from './requested-conversation';
import { createSidebarConversationLoader } from './sidebar';

/**
 * Counted in characters of escaped JSON, not in bytes: an "ä" uses six of them.
 */
const LARGEST_METADATA = 16_384;

const permissionMode = z.enum(PERMISSION_MODES);

const createBody = z.object({
  project_id: optional(z.string()),
  checkout_binding_id: optional(z.string()),
  model_selection: optional(modelSelectionSchema),
  default_coding_executor: optional(z.enum(['claude', 'codex'])),
  permission_mode: optional(permissionMode),
});

/**
 * Derives a conversation's ID from its creator and the request's idempotency key, so that a repeated request returns
 * the same conversation.
 */
const idOfRequest = (userId: string, key: string) =>
  `conv_${createHash('sha256').update(`${userId}\n${key}`).digest('hex').slice(0, 24)}`;

/**
 * An absent field stays as it is, while a null title removes the title. Titles are trimmed before
 * their length is checked, so one made only of spaces is refused.
 */
const updateBody = z.object({
  title: z.string().trim().min(1).max(300).nullable().optional(),
  status: z.enum(['active', 'archived']).optional(),
  model_selection: modelSelectionSchema.optional(),
  default_coding_executor: z.enum(['claude', 'codex']).optional(),
  permission_mode: permissionMode.optional(),
});

/**
 * Checks only that the keys have at most 100 characters. The values may be any JSON, and are
 * limited by their total size after the merge.
 */
const metadataBody = z.object({ metadata: z.record(z.string().max(100), z.unknown()) });
const pinBody = z.object({
  pinned: z.boolean(),
  expanded_project_ids: z.array(z.string()).max(100).default([]),
  pinned_project_id: optional(z.string()),
});

/**
 * Too large a number is lowered rather than refused: with `whole(20, 100)`, 500 becomes 100 and a
 * missing value becomes 20. Negative numbers and fractions are refused.
 */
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
/**
 * An empty status selects chats of every status. An empty `project_id` selects chats without a
 * project, whereas an absent one selects the chats of all projects.
 */
const listQuery = z.object({
  limit: whole(20, 100),
  offset: whole(0, Number.MAX_SAFE_INTEGER),
  status: z.enum(['active', 'archived', 'deleted', '']).default(''),
  project_id: z.string().optional(),
});

/**
 * Returns the length of a value as JSON in which all characters outside ASCII are escaped (`\u00e4`). The desktop
 * application measures the length in the same way.
 */
const escapedLength = (value: unknown) =>
  JSON.stringify(value).replace(/[^\0-\x7f]/g, '\\u0000').length;

export function registerConversationRoutes(
  app: Hono<CloudEnvironment>,
  services: ConversationServices,
  { conversationOf, hostedConversation }: ConversationLookup,
  { announceUpdate, change, archive, deleteConversations }: ConversationEditor,
): void {
  const { context, projects, conversations, records, actors } = services;
  const sidebar = createSidebarConversationLoader(conversations, records);

  const answer = (c: Context<CloudEnvironment>, row: ConversationRow) =>
    c.json(records.record(row, c.get('caller').userId));

  const isConnected = createCheckoutPresenceCheck(projects, actors);

  app.post('/chat/conversations', (c) => {
    const { userId } = c.get('caller');
    const body = readBody(c, createBody);
    const key = c.req.header('Idempotency-Key');
    // Without a key there is no derived ID, and the store generates a random one.
    const id = key && idOfRequest(userId, key);
    const existingConversation = id && conversations.conversation(id);
    // The lookup runs again through `conversationOf`, because the caller may have lost access
    // since the first request. Returning here also keeps a repeated request from announcing the
    // chat twice.
    if (existingConversation) return answer(c, conversationOf(c, existingConversation.id));
    if (body.project_id && !context.projectRole(userId, body.project_id)) {
      throw new CloudError(404, 'project_not_found', 'Project not found.');
    }
    const host = chooseHostForNewChat(
      projects,
      isConnected,
      userId,
      body.project_id,
      body.checkout_binding_id,
    );
    // A project chat can run on another member's computer. That is why the permission mode depends
    // on whether the host is the caller, with `ask_first` as the requested mode if the body names
    // none.
    const row = conversations.create({
      ...(id && { id }),
      ...host,
      project_id: body.project_id,
      creator_id: userId,
      model_selection: body.model_selection && JSON.stringify(body.model_selection),
      default_coding_executor: body.default_coding_executor,
      permission_mode: getPermissionMode(
        host.host_id !== userId,
        body.permission_mode ?? 'ask_first',
      ),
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
    // The query allows a limit of 0, which would give a page without a last item from which to
    // continue.
    const pageSize = Math.max(1, limit);
    // A cursor continues a single section, so the parameters for expanded and pinned projects have
    // no effect here.
    if (cursor) return c.json(sidebar.proceed(userId, cursor, pageSize));
    // More than 100 projects are cut off here, whereas the body of the pin route refuses them.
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

  app.patch('/chat/conversations/:id', async (c) => {
    const row = hostedConversation(c);
    // The model selection is stored as JSON text, so it is taken out and serialized before the
    // changes reach the store.
    const { model_selection, ...others } = readBody(c, updateBody);
    const changes = {
      ...others,
      ...(model_selection ? { model_selection: JSON.stringify(model_selection) } : {}),
    };
    // Archiving has a path of its own that must be awaited. The other changes in the same request
    // are handed to it, so they aren't lost.
    if (changes.status !== 'archived') return answer(c, change(row, changes));
    return answer(c, await archive(row, c.get('caller').userId, changes));
  });

  app.delete('/chat/conversations/:id', (c) => {
    const row = conversationOf(c);
    const { userId } = c.get('caller');
    const ownsProject = row.project_id && context.projectRole(userId, row.project_id) === 'owner';
    // The project's owner may delete a chat that someone else hosts. For everyone else, this call
    // is made only for its check, as its result isn't used.
    if (!ownsProject) hostedConversation(c);
    deleteConversations([row]);
    return c.body(null, 204);
  });

  app.patch('/chat/conversations/:id/metadata', (c) => {
    const row = hostedConversation(c);
    const { metadata } = readBody(c, metadataBody);
    // The merge is shallow: a new `git` object replaces the old one entirely, and null removes a
    // key. Nothing is awaited between reading and writing, so no other request in this process can
    // slip in between.
    const merged = Object.fromEntries(
      Object.entries({ ...JSON.parse(row.metadata), ...metadata }).filter(
        ([, value]) => value !== null,
      ),
    );
    // Measured after the merge, so a request that removes entries can make room for new ones.
    if (escapedLength(merged) > LARGEST_METADATA) {
      throw new CloudError(
        422,
        'metadata_too_large',
        'This chat’s settings and list of pull requests are too large to be saved. Continue in a new chat.',
      );
    }
    return answer(c, change(row, { metadata: JSON.stringify(merged) }));
  });

  app.put('/chat/conversations/:id/pin', (c) => {
    const { id } = conversationOf(c);
    const { userId } = c.get('caller');
    const body = readBody(c, pinBody);
    // The scope is the project that was open when the user pinned the chat, or empty if there was
    // none.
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
        // Participants whose account no longer exists are left out of the answer.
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
}
