import type { Msg, NatsConnection } from 'nats';
import { z } from 'zod';

/** Comes when a client has connected or gone. A desktop's credentials are named after its subject. */
const clientNotice = z.object({ client: z.object({ id: z.number(), name_tag: z.string() }) });

interface WaitingRequest {
  /** The connections that can have heard it. */
  hearers: Set<number>;
  lose(): void;
}

export type RequestDesktop = (
  subject: string,
  data: Uint8Array,
  timeoutMs: number,
) => Promise<Uint8Array>;

/**
 * Sends requests to desktops. The answer may take its time for as long as the connection lasts that the
 * request went to; after that it can't come, also when the desktop has connected again.
 */
export async function createDesktopRequestSender(
  connection: NatsConnection,
  /** Where the server tells who connects and who goes. */
  notices: string,
): Promise<RequestDesktop> {
  const subjects = new Map<number, string>();
  const waiting = new Set<WaitingRequest>();

  function notice(message: Msg): void {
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
  connection.subscribe(notices, { callback: (error, message) => error ?? notice(message) });
  await connection.flush();

  return (subject, data, timeoutMs) =>
    new Promise((resolve, reject) => {
      const hearers = new Set([...subjects.keys()].filter((id) => subjects.get(id) === subject));
      const lose = () => reject(new Error('The desktop’s connection ended before its answer.'));
      const request = { hearers, lose };
      waiting.add(request);
      connection
        .request(subject, data, { timeout: timeoutMs })
        .then((answer) => resolve(answer.data), reject)
        .finally(() => waiting.delete(request));
    });
}
