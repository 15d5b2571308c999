import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { CloudArea } from '../area';

/** The realtime channels: everyone who may read a channel hears what is published there. */
export interface Realtime {
  area: CloudArea;
  /** Takes the page's websocket; false when the request is for somebody else. */
  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
  publish(channel: string, data: Record<string, unknown>): void;
  /** Ends a user's subscriptions that the access rules no longer allow; call it after taking access away. */
  recheckAccess(userId: string): void;
  /** Ends every connection of a signed-out session. */
  disconnectSession(sessionId: string): void;
}
