import type { Hono } from 'hono';
import { z } from 'zod';
import { ORIGIN_RUNTIME_HEADER } from '../../runtime-link';
import type { CloudEnvironment } from '../service-module';
import { readBody } from '../request-body';
import { optional } from '../request-fields';
import type { ConversationEditor, ConversationServices } from './conversation-changes';
import type { RequestedConversationFinder } from './requested-conversation';

const MAKES_FOLDER = 'project.provision_worktree';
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

/** Notes on which desktop and in which folder a chat is worked on, from the requests that settle it. */
export function registerChatCheckoutRecording(
  app: Hono<CloudEnvironment>,
  { context, projects, conversations }: ConversationServices,
  { conversationOf }: RequestedConversationFinder,
  { change }: ConversationEditor,
): void {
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
    // All others go by without being read twice.
    if (!c.get('body').includes(MAKES_FOLDER)) return next();
    const asked = conversations.conversation(c.req.param('id'));
    await next();
    if (!c.res.ok || !asked) return;
    const { operation_name } = readBody(c, operationBody);
    if (operation_name !== MAKES_FOLDER) return;
    const { data } = madeFolder.safeParse(await c.res.clone().json());
    const row = conversations.conversation(asked.id);
    // A chat that has moved meanwhile finds no such folder on its new computer.
    const stayed = row?.host_id === asked.host_id && row.host_device_id === asked.host_device_id;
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
}
