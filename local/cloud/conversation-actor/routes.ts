/*
 * Serves the HTTP routes through which participants send commands to a conversation, read its
 * state, move its host and ask how full the context window is. Routes with a conversation id in
 * their path pass it through `requireParticipant` first, while the statuses route checks the
 * caller's role for each id in the body. A posted command is checked against the caller and the
 * host's runtime, rebuilt with values from the service and given its final author before
 * `services.accept` takes it. The handlers keep no state between requests and work on the store,
 * the directory and the services passed in.
 */
import type { Context, Hono } from 'hono';
import { z } from 'zod';
import { type ConversationCommand, ORIGIN_RUNTIME_HEADER } from '../../runtime-link';
import { readBody } from '../request-body';
import { requireParticipant } from '../request-checks';
import { type CloudContext, type CloudEnvironment, CloudError } from '../service-module';
import type { ActorState } from './actor';
import { type ActorStore, parseStoredCommand } from './actor-store';
import type { ConversationActivity, ConversationDirectory } from './contract';
import { getOriginalRequesterId } from './host-message-author';
import { readNumberFromQuery, readPageSizeFromQuery, respondWithJsonText } from './pages';
import { checkpoint, serializeConversationCommandsById, TRANSCRIPT_END } from './projections';
import type { CommandRecord } from './records';
import { createRetryCommand, type RetriedTurn } from './retry-command';

export interface ActorRouteServices {
  context: CloudContext;
  store: ActorStore;
  directory: ConversationDirectory;
  getActorState(conversationId: string): ActorState;
  accept(command: ConversationCommand): Promise<{ duplicate: boolean; record: CommandRecord }>;
  recoverHost(userId: string, conversationId: string, checkoutBindingId: string): boolean;
  activity(conversationId: string): ConversationActivity;
}

/** The assumed size of the model's context window until the runtime has reported it. */
const DEFAULT_CONTEXT_WINDOW = 200_000;
const CHARACTERS_PER_TOKEN = 4;

/**
 * Turns null into undefined, so that later code has one form of absence to handle and
 * `withoutUndefined` can drop the field.
 */
const optionalText = z
  .string()
  .nullish()
  .transform((value) => value ?? undefined);

/**
 * Zod drops unknown keys of the command itself, but `metadata` lets any key through. The commands
 * route therefore has to remove reserved metadata fields itself.
 */
const commandBody = z.object({
  command: z.object({
    command_id: z.string().min(1).max(300),
    conversation_id: optionalText,
    kind: z.enum(['send', 'interrupt', 'cancel', 'promote_interrupt']),
    author_id: optionalText,
    content: z.string(),
    created_at: optionalText,
    expected_active_command_id: optionalText,
    target_command_id: optionalText,
    metadata: z
      .record(z.string(), z.unknown())
      .nullish()
      .transform((value) => value ?? {}),
  }),
});

const statusesBody = z.object({ conversation_ids: z.array(z.string()).max(100) });
const recoverBody = z.object({ checkout_binding_id: z.string().min(1) });

/**
 * Removes keys whose value is undefined and keeps null, so `{ a: 1, b: undefined, c: null }`
 * becomes `{ a: 1, c: null }`.
 */
const withoutUndefined = <T extends object>(value: T): T =>
  Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as T;

export function registerActorRoutes(
  app: Hono<CloudEnvironment>,
  services: ActorRouteServices,
): void {
  const { context, store, directory, getActorState: stateOf } = services;

  const conversationOf = (c: Context<CloudEnvironment>) => requireParticipant(context, c);

  // The id comes from unchecked metadata, so it can have any type. A value that is not a string,
  // or that matches no command of this conversation, gives null, and the command is then handled
  // as a new one instead of being refused.
  function formerTurn(conversationId: string, turnId: unknown): RetriedTurn | null {
    const stored = typeof turnId === 'string' ? store.command(conversationId, turnId) : null;
    if (!stored) return null;
    const { command } = parseStoredCommand(stored);
    return { command, authorIds: store.authorsOf(conversationId, command.command_id) };
  }

  app.post('/agents/conversation-actors/statuses', (c) => {
    const { conversation_ids } = readBody(c, statusesBody);
    const { userId } = c.get('caller');
    const statuses: Record<string, object> = {};
    for (const id of conversation_ids) {
      // Leaves out conversations in which the caller has no role, so one such id does not fail the
      // whole request. Clients must expect fewer entries than they asked for.
      if (!context.conversationRole(userId, id)) continue;
      const { running, awaitsAnswer, actorRevision } = services.activity(id);
      statuses[id] = { running, awaits_answer: awaitsAnswer, actor_revision: actorRevision };
    }
    return c.json({ statuses });
  });

  app.post('/agents/conversation-actors/:id/commands', async (c) => {
    const { id } = conversationOf(c);
    const { userId } = c.get('caller');
    const { command } = readBody(c, commandBody);
    // The id in the path decides. The body may omit its own id, but must not contradict the path.
    if (command.conversation_id && command.conversation_id !== id) {
      throw new CloudError(422, 'invalid_request', 'This message belongs to another chat.');
    }
    if (command.author_id && command.author_id !== userId) {
      throw new CloudError(
        403,
        'command_author_mismatch',
        'The message was not sent, because it names another user as its author.',
      );
    }
    const sender = c.req.header(ORIGIN_RUNTIME_HEADER);
    // The check applies only if the request names its runtime and the host is bound to one. If
    // either id is absent, the command goes on.
    const hostRuntimeId = sender && directory.host(id)?.originRuntimeId;
    if (hostRuntimeId && hostRuntimeId !== sender) {
      throw new CloudError(
        409,
        'conversation_actor_host_mismatch',
        'This chat runs on another computer. Send the message from that computer.',
      );
    }
    // Removes two fields that only the service itself may set.
    const { actor_origin, request_turn_id, ...metadata } = command.metadata;
    // The later keys override those of the command, so the conversation and author come from the
    // request's path and caller. Only `created_at` keeps the client's value if there is one.
    const received = withoutUndefined({
      ...command,
      metadata,
      conversation_id: id,
      author_id: userId,
      created_at: command.created_at ?? new Date(context.now()).toISOString(),
    });
    const retriedTurn = formerTurn(id, metadata.retry_of_command_id);
    // Without a host entry, the caller counts as the host.
    const hostId = directory.host(id)?.userId ?? userId;
    // In both branches, a command from a guest keeps the guest as author. A command from the host
    // may be attributed to someone else: `createRetryCommand` decides this for a retry and
    // `getOriginalRequesterId` for any other command.
    const { duplicate, record } = await services.accept(
      retriedTurn
        ? createRetryCommand(received, retriedTurn, hostId)
        : {
            ...received,
            author_id: userId === hostId ? getOriginalRequesterId(store, received, hostId) : userId,
          },
    );
    // The response names the snapshot `latest_snapshot` and contains `promotion_applied` only if
    // it is not null, so false is still sent.
    const { snapshot, promotion_applied, ...stored } = record;
    return c.json({
      duplicate,
      stored: {
        ...stored,
        latest_snapshot: snapshot,
        ...(promotion_applied === null ? {} : { promotion_applied }),
      },
    });
  });

  app.get('/agents/conversation-actors/:id/projection', (c) => {
    const { id } = conversationOf(c);
    const state = stateOf(id);
    const expected = readNumberFromQuery(c, 'expected_revision', null);
    // Lets a client read on from a state it already knows. If it expects revision 7 and the actor
    // is at 8, it gets a 409 instead of data from a different revision.
    if (expected !== null && expected !== state.revision) {
      throw new CloudError(
        409,
        'actor_revision_moved',
        'The chat has changed in the meantime. Try again.',
        true,
      );
    }
    // A request for specific commands is answered here, and its paging parameters are ignored.
    const commandIds = c.req.queries('command_ids');
    if (commandIds)
      return respondWithJsonText(c, serializeConversationCommandsById(store, state, commandIds));
    // A page size of 0 is raised to 1.
    const limit = Math.max(1, readPageSizeFromQuery(c, 'limit', 50));
    const endPosition = readNumberFromQuery(c, 'before_transcript_sequence', TRANSCRIPT_END);
    return respondWithJsonText(c, checkpoint(store, state, limit, endPosition));
  });

  app.get('/agents/conversation-actors/:id/revision', (c) =>
    c.json({ revision: stateOf(conversationOf(c).id).revision }),
  );

  app.post('/agents/conversation-actors/:id/recover-host', (c) => {
    const { id, role } = conversationOf(c);
    // Being a participant is not enough here, so the role is checked before the body is read.
    if (role !== 'host') {
      throw new CloudError(
        403,
        'host_only',
        'Only the person who hosts this chat can move it to another computer.',
      );
    }
    const { checkout_binding_id } = readBody(c, recoverBody);
    if (!services.recoverHost(c.get('caller').userId, id, checkout_binding_id)) {
      throw new CloudError(404, 'checkout_not_found', 'This project folder was not found.');
    }
    return c.json({ status: 'recovered' });
  });

  app.get('/agents/chat/:id/context-usage', (c) => {
    const { id } = conversationOf(c);
    const reported = store.contextUsage(id);
    if (reported) return c.json(reported);
    // Until usage has been reported, the size is estimated from the text of at most 100 exchanges.
    // An exchange without an answer counts its prompt alone. For example, 10 characters divided by
    // 4 are 2.5, which is rounded up to 3 tokens.
    const characters = store
      .exchangesBefore(id, TRANSCRIPT_END, 100)
      .reduce((sum, { prompt, answer }) => sum + prompt.length + (answer?.length ?? 0), 0);
    return c.json({
      estimate: {
        total_tokens: Math.ceil(characters / CHARACTERS_PER_TOKEN),
        context_window_tokens: DEFAULT_CONTEXT_WINDOW,
      },
      compacted: false,
    });
  });
}
