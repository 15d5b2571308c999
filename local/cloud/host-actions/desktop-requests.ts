import type { Msg, NatsConnection } from 'nats';
import { z } from 'zod';

/**
 * The message that the server sends when a client has connected or disconnected. A desktop's client has the name of the
 * subject on which it receives requests.
 */
const clientNotice = z.object({ client: z.object({ id: z.number(), name_tag: z.string() }) });

interface WaitingRequest {
  /** The IDs of the connections that may have received the request. */
  hearers: Set<number>;
  lose(): void;
}

export type RequestDesktop = (
  subject: string,
  data: Uint8Array,
  timeoutMs: number,
) => Promise<Uint8Array>;

/**
 * Returns a function that sends requests to desktops. It waits for the response as long as the desktop's connection
 * stays open. After a lost connection, no response can arrive.
 */
export async function createDesktopRequestSender(
  connection: NatsConnection,
  /** The subject on which the server reports connecting and disconnecting clients. */
  noticesSubject: string,
): Promise<RequestDesktop> {
  const subjects = new Map<number, string>();
  const waiting = new Set<WaitingRequest>();

  function handleNotice(message: Msg): void {
    const { data } = clientNotice.safeParse(message.json());
    if (!data) return;
    const { client } = data;
    if (message.subject.endsWith('.CONNECT')) {
      subjects.set(client.id, client.name_tag);
      return;
    }
    subjects.delete(client.id);
    for (const { hearers, lose } of waiting) {
      if (hearers.delete(client.id) && hearers.size === 0) lose();
    }
  }
  connection.subscribe(noticesSubject, {
    callback: (error, message) => error ?? handleNotice(message),
  });
  await connection.flush();

  return (subject, data, timeoutMs) =>
    new Promise((resolve, reject) => {
      const hearers = new Set([...subjects.keys()].filter((id) => subjects.get(id) === subject));
      const lose = () =>
        reject(new Error('The host’s computer lost its connection before it responded.'));
      const request = { hearers, lose };
      waiting.add(request);
      connection
        .request(subject, data, { timeout: timeoutMs })
        .then((answer) => resolve(answer.data), reject)
        .finally(() => waiting.delete(request));
    });
}
