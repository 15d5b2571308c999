/*
 * Opens the two kinds of connections that tests need: a simulated agent runtime, which exchanges
 * JSON messages with the service over a websocket, and a client for the channels with live
 * updates. The simulated runtime gathers incoming messages in one list, from which `next` takes
 * them by type.
 */
import { Centrifuge } from 'centrifuge';
import WebSocket from 'ws';
import {
  type OpenTurn,
  RUNTIME_LINK_PATH,
  type RuntimeToService,
  type ServiceToRuntime,
  type TurnReport,
} from '../runtime-link';

export async function connectSimulatedAgentRuntime(
  cloudServiceAddress: string,
  accessToken: string,
  runtimeId: string,
  runningTurns: OpenTurn[] = [],
  identityProofDigest?: string,
) {
  const socket = new WebSocket(cloudServiceAddress.replace('http', 'ws') + RUNTIME_LINK_PATH, {
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  const received: ServiceToRuntime[] = [];
  // Wakes the waiting `next` call. There is a single slot, so only one call may wait at a time;
  // another one would replace its callback.
  let notify = () => {};
  // Listens before the connection is open, so that no early message is missed.
  socket.on('message', (data) => {
    received.push(JSON.parse(String(data)));
    notify();
  });
  await new Promise((resolve, reject) => {
    socket.on('open', resolve);
    socket.on('error', reject);
  });
  const send = (message: RuntimeToService) => socket.send(JSON.stringify(message));
  const runtime = {
    received,
    send,
    close: () => socket.close(),
    /** Returns the next message of a type, and removes it from the list. Waits if there is none yet. */
    async next<T extends ServiceToRuntime['type']>(
      type: T,
    ): Promise<Extract<ServiceToRuntime, { type: T }>> {
      // Searches again after each message, since the new one may have another type. Messages of
      // other types stay in the list for later calls.
      for (;;) {
        const index = received.findIndex((message) => message.type === type);
        const [found] = index < 0 ? [] : received.splice(index, 1);
        if (found) return found as Extract<ServiceToRuntime, { type: T }>;
        await new Promise<void>((resolve) => {
          notify = resolve;
        });
      }
    },
    report(
      conversationId: string,
      commandId: string,
      revision: number,
      status: TurnReport['status'],
      text = '',
    ) {
      send({
        type: 'turn.report',
        report: {
          conversation_id: conversationId,
          command_id: commandId,
          revision,
          status,
          units: text ? [{ type: 'markdown', data: { text } }] : [],
          error: null,
          metadata: {},
        },
      });
    },
  };
  send({
    type: 'register',
    origin_runtime_id: runtimeId,
    running: runningTurns,
    proof_digest: identityProofDigest,
  });
  // Callers receive the runtime only after the service has confirmed it. This also removes the
  // confirmation from `received`.
  await runtime.next('registered');
  return runtime;
}

/** Connects to the service's channels with the official client library. `askForToken` requests the token. */
export function connectRealtimeClient(
  address: string,
  askForToken: () => Promise<Response>,
): Centrifuge {
  const client = new Centrifuge(`${address.replace('http', 'ws')}/connection/websocket`, {
    websocket: WebSocket,
    minReconnectDelay: 20,
    maxReconnectDelay: 100,
    getToken: async () => {
      const answer = await askForToken();
      if (!answer.ok)
        throw new Error(
          `The cloud service returned no token for live updates (status ${answer.status}).`,
        );
      return ((await answer.json()) as { token: string }).token;
    },
  });
  client.connect();
  return client;
}
