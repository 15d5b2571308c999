import { z } from 'zod';

const position = z.object({ offset: z.number().default(0), epoch: z.string().default('') });
const channel = z.string().min(1).max(255);

/** A request from the client. Besides `id`, it has exactly one of these properties. */
const clientCommand = z.object({
  id: z.number().optional(),
  connect: z.object({ token: z.string().default('') }).optional(),
  refresh: z.object({ token: z.string().default('') }).optional(),
  subscribe: position.extend({ channel, recover: z.boolean().default(false) }).optional(),
  unsubscribe: z.object({ channel }).optional(),
  history: z
    .object({
      channel,
      limit: z.number().int().default(0),
      since: position.optional(),
      reverse: z.boolean().default(false),
    })
    .optional(),
  ping: z.unknown().optional(),
});
export type ClientRequest = z.infer<typeof clientCommand>;
export type SubscribeRequest = NonNullable<ClientRequest['subscribe']>;
export type HistoryRequest = NonNullable<ClientRequest['history']>;

export function parseClientRequest(line: string): ClientRequest | null {
  try {
    return clientCommand.parse(JSON.parse(line));
  } catch {
    return null;
  }
}

/** An error that is sent to the client, whose library recognizes it by the code. */
export class ProtocolError extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

const ERRORS = {
  unauthorized: [101, 'unauthorized'],
  permissionDenied: [103, 'permission denied'],
  alreadySubscribed: [105, 'already subscribed'],
  badRequest: [107, 'bad request'],
  notAvailable: [108, 'not available'],
  tokenExpired: [109, 'token expired'],
} as const;
export function createProtocolError(name: keyof typeof ERRORS): ProtocolError {
  const [code, message] = ERRORS[name];
  return new ProtocolError(code, message);
}

/** Codes and reasons for closing a connection. After a code of 3500 or higher, the client doesn't connect again. */
export const CLOSE_REASONS = {
  shutdown: [3001, 'shutdown'],
  failed: [3004, 'internal server error'],
  badRequest: [3501, 'bad request'],
  expired: [3005, 'connection expired'],
  slow: [3008, 'slow'],
  noPong: [3012, 'no pong'],
  signedOut: [3503, 'force disconnect'],
} as const;
