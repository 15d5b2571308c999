/*
 * Relays operations from a conversation's participants to the host's computer over a local NATS
 * server. A desktop first exchanges its runtime session for credentials and a subject. The execute
 * endpoint later derives the same subject from the conversation's runtime, so no table of subjects
 * is needed. On the way, client fields that the service controls are replaced, and failures in
 * forwarding become ordinary responses with an error outcome. Both endpoints share one message
 * server, which is closed together with the module.
 */
import { createHash } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import { ErrorCode, NatsError } from 'nats';
import { z } from 'zod';
import {
  HostActionActorRole,
  HostActionErrorCode,
  HostActionRequest,
  HostActionResponse,
} from '../../../vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type {
  ConversationActors,
  ConversationDirectory,
  RuntimeSession,
} from '../conversation-actor';
import { readBody } from '../request-body';
import { requireParticipant } from '../request-checks';
import type { CloudContext, CloudServiceModule } from '../service-module';
import { createRealtimeMessageServer, MessageServerMissing } from './message-server';
import type { ProjectSources } from './project-source';

/**
 * One hour in milliseconds, counted from the time at which the credentials are issued.
 */
const CREDENTIALS_LAST = 60 * 60_000;
/** The time limit that desktops set for their longest operations. */
const LONGEST_OPERATION = 185_000;
/** How long a desktop may take to accept operations after its agent runtime has connected. */
const DESKTOP_READY_WITHIN_MS = 5000;
/**
 * The pause between attempts while nobody listens. It is also the smallest remainder of the retry
 * time that ends the attempts.
 */
const RETRY_DELAY_MS = 100;

const credentialsBody = z.object({ runtime_id: z.string().min(1), generation: z.number().int() });

const operationBody = z.object({
  action_id: z.string().min(1).max(300),
  operation_name: z.string().min(1).max(200),
  payload: z.record(z.string(), z.unknown()).nullish(),
  deadline: z.iso.datetime({ offset: true }).nullish(),
});

/**
 * The fields that clients may not set, because they determine the folder, repository and permissions for an action.
 * Otherwise, a collaborator could push the host's project to any address.
 */
const SERVICE_FIELDS = [
  'projectPath',
  'projectId',
  'checkoutId',
  'repositoryClientEnabled',
  'authorizedRepository',
  'sourceStorageProvider',
  'managedRemoteUrl',
  'postCodeAction',
];

interface HostActionServices {
  actors: Pick<ConversationActors, 'runtimeOf' | 'runtimeSession'>;
  directory: Pick<ConversationDirectory, 'checkout'>;
  sources: ProjectSources;
  /** The folder for the message server's configuration. */
  folder: string;
  /**
   * Returns the path of the nats-server program. If this function is missing, the service searches for the program on
   * this computer.
   */
  findProgram?: () => Promise<string>;
}

/**
 * The first two alternatives match prefixes, such as `repository.pr.list`. The last one matches
 * only the whole name `git.action`, so `git.status` gets no repository fields.
 */
const ABOUT_PULL_REQUESTS = /^(repository\.pr\.|github\.pr\.|git\.action$)/;

/**
 * A new generation gives a new subject, so a desktop with credentials for an earlier session
 * doesn't receive requests for the current one. The JSON array keeps the parts apart:
 * `["a","bc",1]` and `["ab","c",1]` have different hashes. Hexadecimal output also keeps dots and
 * wildcards in ids out of the subject, where NATS would interpret them.
 */
const subjectOf = ({ userId, runtimeId, generation }: RuntimeSession) =>
  `host-actions.${createHash('sha256')
    .update(JSON.stringify([userId, runtimeId, generation]))
    .digest('hex')}`;

/**
 * NATS reports this at once if nobody is subscribed to the subject. It differs from a timeout,
 * after which a desktop may have received the request.
 */
const hasNoReceiver = (error: unknown) =>
  error instanceof NatsError && error.code === ErrorCode.NoResponders;

/** Creates the response for an operation that has failed. It tells the client that trying again may help. */
function failure(
  actionId: string,
  runtime: RuntimeSession | null,
  code: HostActionErrorCode,
  message: string,
): HostActionResponse {
  return {
    actionId,
    expectedRuntime: runtime
      ? { runtimeId: runtime.runtimeId, generation: runtime.generation }
      : undefined,
    completedAt: new Date(),
    outcome: {
      $case: 'error',
      error: { code, message, retryable: true, retryAfterMs: 0, safeDetails: '' },
    },
  };
}

/**
 * Forwards operations, such as “show the diff”, from a window to the computer that hosts the conversation. Returns the
 * response.
 */
export function createModuleThatForwardsActionsToHost(
  context: Pick<CloudContext, 'now' | 'conversationRole'>,
  { actors, directory, sources, folder, findProgram }: HostActionServices,
): CloudServiceModule {
  const messages = createRealtimeMessageServer(folder, findProgram);

  // Builds the payload in two steps: it removes the reserved fields that the client sent, then
  // adds the service's own values. Without a checkout, the reserved fields are simply absent.
  async function payloadFor(
    conversationId: string,
    { operation_name, payload }: z.output<typeof operationBody>,
  ): Promise<Record<string, unknown>> {
    const allowedFields = Object.entries(payload ?? {}).filter(
      ([name]) => !SERVICE_FIELDS.includes(name),
    );
    const result = Object.fromEntries(allowedFields);
    const checkout = directory.checkout(conversationId);
    if (!checkout) return result;

    // Adds the project's path and ids for this operation alone. Other operations reach the desktop
    // without them, even if the client sent some.
    if (operation_name === 'project.provision_worktree') Object.assign(result, checkout);
    if (ABOUT_PULL_REQUESTS.test(operation_name)) {
      Object.assign(result, await sources.sourceOf(checkout.projectId));
    }
    // For projects on GitHub, lets the desktop use the GitHub App, because the command-line tool `gh` may not be
    // installed.
    if (sources.isOnGitHub(checkout.projectId)) result.repositoryClientEnabled = true;
    return result;
  }

  // Sends the request again while no desktop is subscribed, for at most five seconds or the
  // remaining time if that is shorter. Repeating is possible without running an operation twice,
  // because nobody received the failed attempt.
  async function sendRequest(
    subject: string,
    question: Uint8Array,
    timeLeft: number,
    retryTimeLeft = Math.min(timeLeft, DESKTOP_READY_WITHIN_MS),
  ): Promise<Uint8Array> {
    // Stands outside the `try`, so a server that can't start ends the attempts immediately.
    const server = await messages.running();
    try {
      return await server.request(subject, question, timeLeft);
    } catch (error) {
      // With 250 ms left, attempts take place at 250, 150 and 50, and the last error is thrown.
      // Both times shrink by the same amount, so `timeLeft` stays above zero.
      if (!hasNoReceiver(error) || retryTimeLeft <= RETRY_DELAY_MS) throw error;
    }
    await delay(RETRY_DELAY_MS);
    return sendRequest(
      subject,
      question,
      timeLeft - RETRY_DELAY_MS,
      retryTimeLeft - RETRY_DELAY_MS,
    );
  }

  // Turns errors from encoding, sending and decoding into responses, so the caller needs no error
  // handling of its own. The error's type decides which code the client sees.
  async function relay(
    runtime: RuntimeSession,
    request: HostActionRequest,
  ): Promise<HostActionResponse> {
    // A deadline 30 seconds away gives 30,000 ms, and one ten minutes away is cut to 185,000 ms.
    // Without a deadline, the longest time applies.
    const timeLeft = request.deadline
      ? Math.min(request.deadline.getTime() - context.now(), LONGEST_OPERATION)
      : LONGEST_OPERATION;
    const fail = (code: HostActionErrorCode, message: string) =>
      failure(request.actionId, runtime, code, message);
    const createTimeoutFailure = () =>
      fail(HostActionErrorCode.DEADLINE_EXCEEDED, 'The host’s computer did not respond in time.');
    // An expired deadline is answered without contacting the desktop, so the operation doesn't
    // start.
    if (timeLeft <= 0) return createTimeoutFailure();
    try {
      const question = HostActionRequest.encode(request).finish();
      return HostActionResponse.decode(await sendRequest(subjectOf(runtime), question, timeLeft));
    } catch (error) {
      if (error instanceof NatsError && error.code === ErrorCode.Timeout)
        return createTimeoutFailure();
      // Reached when the retries have ended without a subscriber. The runtime is known to the
      // service, but its desktop isn't listening.
      if (hasNoReceiver(error)) {
        return fail(
          HostActionErrorCode.HOST_OFFLINE,
          'The host’s computer is not ready yet. Try again in a moment.',
        );
      }
      // A missing program has its own message for the user, so it isn't logged. Other errors are
      // logged here, because the client receives only a general sentence.
      if (!(error instanceof MessageServerMissing)) {
        console.warn('[cloud] A request could not be forwarded to the host’s computer:', error);
      }
      return fail(
        HostActionErrorCode.HOST_RUNTIME_UNAVAILABLE,
        error instanceof MessageServerMissing
          ? error.message
          : 'The connection to the host’s computer was lost.',
      );
    }
  }

  return {
    name: 'host-actions',
    routes(app) {
      app.post('/chat/host-actions/nats-credentials', async (c) => {
        const { runtime_id, generation } = readBody(c, credentialsBody);
        // The desktop application expects a different error format from this endpoint than from all other endpoints.
        const refuse = (status: 409 | 503, code: string, message: string) =>
          c.json({ error: { code, message, retryable: true } }, status);
        const session = actors.runtimeSession(c.get('caller').userId, runtime_id);
        // Also covers a missing session: its generation is `undefined`, which never equals the
        // number in the body. A desktop that still uses generation 1 after its runtime reconnected
        // as 2 must ask again.
        if (session?.generation !== generation) {
          return refuse(
            409,
            'runtime_session_stale',
            'Vostrel’s agent runtime is not connected to Vostrel’s local service. Try again in a moment.',
          );
        }
        try {
          const server = await messages.running();
          // Must be derived exactly as in `relay`. Otherwise, the desktop would listen on a
          // subject that gets no requests.
          const subject = subjectOf(session);
          const expiresAt = new Date(context.now() + CREDENTIALS_LAST);
          return c.json({
            servers: [server.url],
            credentials: await server.desktopCredentials(subject, expiresAt),
            subject,
            generation,
            runtime_id,
            runtimeId: runtime_id,
            expiresAt: expiresAt.toISOString(),
          });
        } catch (error) {
          // Passes on the original message, so that a missing nats-server is explained to the
          // user.
          const message = error instanceof Error ? error.message : String(error);
          return refuse(503, 'host_actions_unavailable', message);
        }
      });

      app.post('/chat/conversations/:id/host-operations/execute', async (c) => {
        const { id, role } = requireParticipant(context, c);
        const operation = readBody(c, operationBody);
        const runtime = actors.runtimeOf(id);
        // Both branches produce a response object that is sent with status 200. Clients must
        // therefore read the outcome to find out whether the operation succeeded.
        const response = runtime
          ? await relay(runtime, {
              protocolMajor: 1,
              protocolMinor: 0,
              actionId: operation.action_id,
              conversationId: id,
              actorUserId: c.get('caller').userId,
              actorRole:
                role === 'host' ? HostActionActorRole.HOST : HostActionActorRole.COLLABORATOR,
              expectedRuntime: { runtimeId: runtime.runtimeId, generation: runtime.generation },
              createdAt: new Date(context.now()),
              deadline: operation.deadline ? new Date(operation.deadline) : undefined,
              operationName: operation.operation_name,
              payload: await payloadFor(id, operation),
            })
          : failure(
              operation.action_id,
              null,
              HostActionErrorCode.HOST_OFFLINE,
              'The host’s computer is not connected.',
            );
        return c.json({ response: HostActionResponse.toJSON(response) });
      });
    },
    close: messages.close,
  };
}
