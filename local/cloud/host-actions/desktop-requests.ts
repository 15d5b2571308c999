import type { Msg, NatsConnection } from 'nats';
import { z } from 'zod';

/** The message that the NATS server sends when a client connects or disconnects. */
const clientNotice = z.object({ client: z.object({ id: z.number(), name_tag: z.string() }) });

interface WaitingRequest {
  receiverIds: Set<number>;
  failAfterLostConnection(): void;
}

export type RequestDesktop = (
  subject: string,
  data: Uint8Array,
  timeoutMs: number,
) => Promise<Uint8Array>;

/**
 * Returns a function that sends a request to a desktop. The request fails as soon as the desktop's connection is lost,
 * because no response can arrive any more. The server reports connecting and disconnecting clients on
 * `clientConnectionEventsSubject`.
 */
export async function createDesktopRequestSender(
  natsConnection: NatsConnection,
  clientConnectionEventsSubject: string,
): Promise<RequestDesktop> {
  const subjects = new Map<number, string>();
  const waitingRequests = new Set<WaitingRequest>();

  function handleNotice(message: Msg): void {
    const { data } = clientNotice.safeParse(message.json());
    if (!data) return;
    const { client } = data;
    if (message.subject.endsWith('.CONNECT')) {
      subjects.set(client.id, client.name_tag);
      return;
    }
    subjects.delete(client.id);
    for (const { receiverIds, failAfterLostConnection } of waitingRequests) {
      const wasReceiver = receiverIds.delete(client.id);
      if (wasReceiver && receiverIds.size === 0) failAfterLostConnection();
    }
  }
  natsConnection.subscribe(clientConnectionEventsSubject, {
    callback: (error, message) => error ?? handleNotice(message),
  });
  await natsConnection.flush();

  return (subject, data, timeoutMs) =>
    new Promise((resolve, reject) => {
      const receiverIds = [...subjects.keys()].filter((id) => subjects.get(id) === subject);
      const request: WaitingRequest = {
        receiverIds: new Set(receiverIds),
        failAfterLostConnection: () =>
          reject(new Error('The host’s computer lost its connection before it responded.')),
      };
      waitingRequests.add(request);
      natsConnection
        .request(subject, data, { timeout: timeoutMs })
        .then((answer) => resolve(answer.data), reject)
        .finally(() => waitingRequests.delete(request));
    });
}
