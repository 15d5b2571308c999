import { once } from 'node:events';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface RecordedRequest {
  method: string;
  path: string;
  /** The account of the request's access token. */
  account: string | null;
  status: number;
  answer: string;
}

async function read(message: IncomingMessage): Promise<Buffer> {
  const parts: Buffer[] = [];
  for await (const part of message) parts.push(part);
  return Buffer.concat(parts);
}

function accountOf({ headers }: IncomingMessage): string | null {
  const payload = headers.authorization?.split('.')[1];
  return payload ? JSON.parse(Buffer.from(payload, 'base64url').toString()).sub : null;
}

/** Forwards the requests of an application to the cloud service, and records them. */
export class RequestRecorder {
  /** The requests in the order of their responses. */
  readonly requests: RecordedRequest[] = [];
  /** The account ID of each request's sender, or null if the request contained none. */
  readonly callers: (string | null)[] = [];
  /**
   * Called before each request is forwarded. If it returns a status, the cloud service doesn't get the request. It can
   * also delay the request.
   */
  intercept: (path: string, method: string) => Promise<{ status: number } | null> | null = () =>
    null;
  onAnswer = (_request: RecordedRequest) => {};
  address = '';
  private readonly server = createServer((message, response) => {
    this.forward(message, response).catch(() => response.destroy());
  });

  private constructor(private readonly serviceAddress: string) {}

  static async start(serviceAddress: string): Promise<RequestRecorder> {
    const recorder = new RequestRecorder(serviceAddress);
    recorder.server.listen(0, '127.0.0.1');
    await once(recorder.server, 'listening');
    recorder.address = `http://127.0.0.1:${(recorder.server.address() as AddressInfo).port}`;
    return recorder;
  }

  stop(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  at(path: string): RecordedRequest[] {
    return this.requests.filter((recorded) => recorded.path === path);
  }

  private async forward(message: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = 'GET', url = '/' } = message;
    const [path = ''] = url.split('?');
    this.callers.push(accountOf(message));
    const body = await read(message);
    const note = (status: number, answer: string) => {
      if (method === 'OPTIONS') return;
      const recorded = { method, path, account: accountOf(message), status, answer };
      this.requests.push(recorded);
      this.onAnswer(recorded);
    };

    const replaced = await this.intercept(path, method);
    if (replaced) {
      note(replaced.status, '');
      response.writeHead(replaced.status, {
        'Access-Control-Allow-Origin': message.headers.origin ?? '*',
        'Access-Control-Allow-Credentials': 'true',
      });
      response.end('{}');
      return;
    }
    const outgoing = request(this.serviceAddress + url, {
      method,
      headers: { ...message.headers, host: new URL(this.serviceAddress).host },
    });
    outgoing.end(body);
    const [answer] = (await once(outgoing, 'response')) as [IncomingMessage];
    const content = await read(answer);
    const status = answer.statusCode ?? 0;
    response.writeHead(status, answer.headers);
    response.end(content, () => note(status, content.toString()));
  }
}
