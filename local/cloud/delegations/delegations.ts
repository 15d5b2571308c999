/*
 * Lets an agent on the host hand a task to a subagent that works in a child conversation. The
 * route checks the request, `delegate` turns it into the child's first prompt, and the callback
 * given to `actors.begin` writes the conversation and its delegation row. After that the store
 * holds the state, so responses are built by reading the row again and passing it to `recordOf`. A
 * cancel request and the `onEnded` callback both lead to `stop`, which sends a cancel command to
 * the child's actor.
 */
import { createHash } from 'node:crypto';
import type { Context } from 'hono';
import { z } from 'zod';
import type { ConversationCommand } from '../../runtime-link';
import {
  type CommandState,
  type ConversationActors,
  createCancelCommand,
} from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import { readBody, readQuery } from '../request-body';
import { requireParticipant } from '../request-checks';
import { optional } from '../request-fields';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import { createSubagentResultSender } from './delegation-results';
import { createSubagentStore, type Delegation } from './delegation-store';

const PREVIEW_LENGTH = 200;

const newDelegation = z.object({
  id: z.string().min(1).max(200),
  request_turn_id: z.string(),
  /**
   * The ID of the message that made the agent start the subagent. This is either the turn's prompt, or a later message
   * that steered the turn.
   */
  asked_by_command_id: z.string(),
  author_had_left: z.boolean().default(false),
  title: z.string().trim().min(1).max(300),
  role: optional(z.string().max(300)),
  task: z.string().trim().min(1),
});
/**
 * Query values arrive as text, so `coerce` turns “20” into 20 before the range is checked. A limit
 * of 0 or 101 fails validation instead of being moved into the range.
 */
const page = z.object({
  limit: z.coerce.number().int().min(1).max(100).default(50),
  offset: z.coerce.number().int().min(0).default(0),
});

/**
 * Because this is a `Record` over `CommandState`, a state added to that type doesn't compile until
 * it has a name for clients here.
 */
const STATUS: Readonly<Record<CommandState, string>> = {
  pending: 'queued',
  processing: 'running',
  processed: 'completed',
  failed: 'failed',
  canceled: 'canceled',
  interrupted: 'interrupted',
};

/**
 * Skips blank lines: an empty line followed by “  Fix login ” and more text gives “Fix login”.
 * Null, empty or blank text gives null.
 */
const firstLine = (text: string | null) =>
  text
    ?.split('\n')
    .find((line) => line.trim())
    ?.trim()
    .slice(0, PREVIEW_LENGTH) ?? null;

/** Returns the record of a subagent as clients receive it. */
function recordOf(delegation: Delegation) {
  // The column holds JSON text or nothing. Without a selection, `model` stays empty and both model
  // fields below become null.
  const model = delegation.model_selection && JSON.parse(delegation.model_selection);
  return {
    id: delegation.id,
    status: STATUS[delegation.state],
    parent_conversation_id: delegation.parent_id,
    child_conversation_id: delegation.child_id,
    title: delegation.title,
    role: delegation.role,
    provider: model?.provider ?? null,
    model_id: model?.model_id ?? null,
    task_preview: firstLine(delegation.task),
    summary: firstLine(delegation.answer),
    error: delegation.error,
    created_at: delegation.created_at,
    updated_at: delegation.updated_at,
  };
}

/**
 * Creates the ID of a subagent's conversation from the request, so that a repeated request doesn't start a second
 * subagent.
 */
const createChildId = (parentId: string, id: string) =>
  `conv_${createHash('sha256').update(`${parentId}\n${id}`).digest('hex').slice(0, 24)}`;

/** Manages subagents. Each has a conversation of its own, whose parent is the chat of the agent that started it. */
export function createSubagentModule(
  context: CloudContext,
  conversations: ConversationStore,
  actors: ConversationActors,
): CloudServiceModule {
  const store = createSubagentStore(context.database);
  const results = createSubagentResultSender(context, store, actors);

  const notFound = () =>
    new CloudError(404, 'delegation_not_found', 'This subagent no longer exists.');

  // Searches within the conversation that the participant check returned, so the ID of another
  // chat's subagent gives 404.
  function findRequestedDelegation(c: Context<CloudEnvironment>): Delegation {
    const { id } = requireParticipant(context, c);
    const delegation = store.find(id, c.req.param('delegation') ?? '');
    if (!delegation) throw notFound();
    return delegation;
  }

  /**
   * Starts a subagent: creates its conversation with the first prompt. The settings are copied from the parent
   * conversation.
   */
  async function delegate(parentId: string, asked: z.output<typeof newDelegation>) {
    // These two commands can differ: the turn supplies the model, and the message that asked for
    // the subagent supplies the author.
    const turn = actors.command(parentId, asked.request_turn_id);
    const prompt = actors.command(parentId, asked.asked_by_command_id);
    if (!turn || !prompt) {
      throw new CloudError(
        422,
        'unknown_turn',
        'Could not start the subagent because its parent prompt was not found.',
      );
    }
    const { id, request_turn_id, title, role, author_had_left } = asked;
    const child_id = createChildId(parentId, id);
    // Derived from the child's ID, so a repeated request also repeats the ID of the first prompt.
    const command_id = `delegated:${child_id}`;
    const created_at = new Date(context.now()).toISOString();
    const firstPrompt: ConversationCommand = {
      command_id,
      conversation_id: child_id,
      kind: 'send',
      author_id: prompt.command.author_id,
      content: asked.task,
      created_at,
      metadata: {
        ...modelOf(parentId, turn.command.metadata.model_selection),
        delegation: { title, ...(author_had_left && { author_had_left }) },
      },
    };

    // The parent is checked before the returned function writes anything, so a missing chat leaves
    // neither a conversation nor a delegation row behind.
    await actors.begin(firstPrompt, () => {
      const parent = conversations.conversation(parentId);
      if (!parent) throw new CloudError(404, 'conversation_not_found', 'Chat not found.');
      return () => {
        // The fields after the spread must stay there, or the child would take over the parent's
        // ID and title.
        conversations.create({ ...parent, id: child_id, parent_id: parentId, title });
        store.insert({
          parent_id: parentId,
          id,
          child_id,
          command_id,
          request_turn_id,
          title,
          role,
          created_at,
        });
      };
    });
    // If the user stopped the turn while the subagent was being started, stops the subagent too.
    stopUnwanted(parentId);
    const delegation = store.find(parentId, id);
    if (!delegation) throw notFound();
    return delegation;
  }

  // The cancel command names both the child conversation and its first prompt, which is the
  // command to be canceled.
  const stop = ({ child_id, command_id }: Delegation, author_id: string) =>
    actors.accept(createCancelCommand(child_id, command_id, author_id, context.now()));

  /** Stops subagents that are still running although the user has stopped the work for which they were started. */
  function stopUnwanted(parentId?: string): void {
    for (const delegation of store.unwanted(parentId)) {
      // Nobody waits for these cancellations, so a rejection has to be caught here. A 404 isn't
      // logged, since there is nothing left to stop.
      stop(delegation, delegation.author_id).catch((error: { status?: number }) => {
        if (error.status !== 404) console.error('[cloud] An agent could not be stopped:', error);
      });
    }
  }
  actors.onEnded(stopUnwanted);
  // Also runs once at creation, without a parent ID, to catch subagents whose work was stopped
  // before this module existed.
  stopUnwanted();

  // The turn's model wins over the chat's. The turn's value is used as it is, while the chat's is
  // JSON text and must be parsed. Without either, the empty object keeps the key out of the
  // prompt's metadata.
  function modelOf(parentId: string, modelOfTurn: unknown): Record<string, unknown> {
    const modelOfChat = conversations.conversation(parentId)?.model_selection;
    const model_selection = modelOfTurn ?? (modelOfChat ? JSON.parse(modelOfChat) : null);
    return model_selection ? { model_selection } : {};
  }

  return {
    name: 'delegations',
    routes(app) {
      app.post('/agents/conversations/:id/delegations', async (c) => {
        const asked = readBody(c, newDelegation);
        const { id, role } = requireParticipant(context, c);
        if (role !== 'host') {
          throw new CloudError(
            403,
            'host_only',
            'Only agents on the host’s computer can start subagents.',
          );
        }
        // Keeps the nesting one level deep: a conversation that has a parent can't become a parent
        // itself.
        if (conversations.conversation(id)?.parent_id) {
          throw new CloudError(409, 'delegated_already', 'A subagent cannot start subagents.');
        }
        return c.json(recordOf(await delegate(id, asked)));
      });

      app.get('/agents/conversations/:id/delegations', (c) => {
        const { limit, offset } = readQuery(c, page);
        const { id } = requireParticipant(context, c);
        return c.json({ delegations: store.list(id, limit, offset).map(recordOf) });
      });

      app.post('/agents/conversations/:id/delegations/:delegation/cancel', async (c) => {
        const asked = findRequestedDelegation(c);
        await stop(asked, c.get('caller').userId);
        // `asked` was read before the cancellation and still holds the old state, so the row is
        // read again for the response.
        const delegation = store.find(asked.parent_id, asked.id);
        if (!delegation) throw notFound();
        return c.json(recordOf(delegation));
      });
    },
    async close() {
      results.close();
    },
  };
}
