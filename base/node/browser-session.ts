/*
 * Binds a session ID to a shared `ProtocolConnection`, so that commands and listeners concern one
 * page without callers passing the ID.
 */
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';
import type { ProtocolConnection } from './browser-protocol';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The session of one page on the browser's debugging connection. */
export class ProtocolSession {
  constructor(
    readonly connection: ProtocolConnection,
    readonly id: string,
    readonly targetId: string,
  ) {}

  send<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method]['paramsType'][0],
  ): Promise<Commands[Method]['returnType']> {
    return this.connection.send(method, params, this.id);
  }

  /**
   * Returns a function that removes the listener. The connection also drops it when the session is
   * detached.
   */
  on<Name extends keyof Events>(
    name: Name,
    listener: (params: Events[Name][0]) => void,
  ): () => void {
    return this.connection.on(name, listener, this.id);
  }
}
