import type { CloudServiceModule } from '../service-module';

/** The realtime channels. Messages published on a channel reach everyone who may read it. */
export interface Realtime {
  module: CloudServiceModule;
  publish(channel: string, data: Record<string, unknown>): void;
  /**
   * Ends a user's subscriptions to channels that the user may no longer read. Must be called after removing someone's
   * access.
   */
  recheckAccess(userId: string): void;
  /** Closes all connections of a session that was signed out. */
  disconnectSession(sessionId: string): void;
}
