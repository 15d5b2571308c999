import type { CloudServiceModule } from '../service-module';

/** The realtime channels: everyone who may read a channel hears what is published there. */
export interface Realtime {
  area: CloudServiceModule;
  publish(channel: string, data: Record<string, unknown>): void;
  /** Ends a user's subscriptions that the access rules no longer allow; call it after taking access away. */
  recheckAccess(userId: string): void;
  /** Ends every connection of a signed-out session. */
  disconnectSession(sessionId: string): void;
}
