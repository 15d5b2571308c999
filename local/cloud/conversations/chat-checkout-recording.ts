import type { Hono } from 'hono';
import { z } from 'zod';
import { ORIGIN_RUNTIME_HEADER } from '../../runtime-link';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import type { CloudEnvironment } from '../service-module';
import type { ConversationEditor, ConversationServices } from './conversation-changes';
import type { ConversationLookup } from './requested-conversation';

const CREATE_WORKTREE_OPERATION = 'project.provision_worktree';
const operationBody = z.object({ operation_name: z.string() });
const createdWorktreeSchema = z.object({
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

/**
 * Records on which computer and in which checkout each chat works. Gets this information from requests that the
 * application sends anyway.
 */
export function addMiddlewareThatRecordsChatCheckouts(
  app: Hono<CloudEnvironment>,
  { context, projects, conversations }: ConversationServices,
  { conversationOf }: ConversationLookup,
  { change }: ConversationEditor,
): void {
  // If a chat has no computer yet, binds it to the computer from which its first prompt is sent.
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

  // After the host's computer has created a worktree for a chat, stores this worktree as the chat's checkout.
  app.use('/chat/conversations/:id/host-operations/execute', async (c, next) => {
    if (!c.get('body').includes(CREATE_WORKTREE_OPERATION)) return next();
    const chatBefore = conversations.conversation(c.req.param('id'));
    await next();
    if (!c.res.ok || !chatBefore) return;
    const { operation_name } = readBody(c, operationBody);
    if (operation_name !== CREATE_WORKTREE_OPERATION) return;
    const { data } = createdWorktreeSchema.safeParse(await c.res.clone().json());
    const row = conversations.conversation(chatBefore.id);
    // Whether the chat is still on the computer where the worktree was created. Only then is the worktree recorded.
    const hasStayed =
      row?.host_id === chatBefore.host_id && row.host_device_id === chatBefore.host_device_id;
    if (!data || !hasStayed) return;
    const worktree = data.response.result;
    const checkout = worktree.checkout_id ? projects.checkout(worktree.checkout_id) : null;
    const git = {
      mode: 'worktree',
      worktree_path: worktree.workspace_path,
      repo_root: worktree.workspace_repo_root,
      resolved_project_path: worktree.workspace_path,
      branch: worktree.branch,
      base_branch: worktree.base_branch,
      updated_at: new Date(context.now()).toISOString(),
    };
    change(row, {
      ...(checkout?.account_id === row.host_id ? { execution_binding_id: checkout.id } : {}),
      metadata: JSON.stringify({ ...JSON.parse(row.metadata), git }),
    });
  });
}
