/** Declarations that are missing in the package's own types. */
import type { EventEmitter } from 'node:events';

declare module '@homebridge/dbus-native' {
  export function sessionBus(): MessageBus;

  interface MessageBus {
    signals: EventEmitter;
    mangle(path: string, interfaceName: string, member: string): string;
  }

  interface BusConnection {
    end(): void;
  }
}
