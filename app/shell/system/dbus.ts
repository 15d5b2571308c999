import type { Unsubscribe } from '../events';

export type BusName = 'session' | 'system';

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  /** The D-Bus type signature of `body`. */
  signature?: string;
  body?: unknown[];
}

export interface BusSignal {
  /**
   * The bus name of the program whose signals are received. Signals with the same name from other programs are ignored.
   */
  sender: string;
  path: string;
  interface: string;
  member: string;
}

/** A connection to D-Bus, the message bus that the programs of a Linux desktop use to communicate. */
export interface MessageBus {
  call(call: BusCall): Promise<unknown>;
  onSignal(signal: BusSignal, listener: (values: unknown[]) => void): Promise<Unsubscribe>;
  close(): void;
}

const ANSWER_WITHIN_MS = 5000;

/** Connects to D-Bus. Rejects if this system has no such bus. */
export async function connectToMessageBus(name: BusName): Promise<MessageBus> {
  if (process.platform !== 'linux') throw new Error('D-Bus is only available on Linux.');
  const library = await import('@homebridge/dbus-native');
  const client = name === 'system' ? library.systemBus() : library.sessionBus();
  const { connection } = client;
  await new Promise<void>((resolve, reject) => {
    connection.once('connect', resolve);
    connection.once('error', reject);
  });
  // Without this listener, a lost connection to D-Bus could end the application.
  connection.on('error', () => {});
  connection.stream.unref();

  const call = (request: BusCall) =>
    new Promise<unknown>((resolve, reject) => {
      const timer = setTimeout(
        () => reject(new Error(`${request.destination} did not respond.`)),
        ANSWER_WITHIN_MS,
      );
      client.invoke(request, (error, value) => {
        clearTimeout(timer);
        if (error) reject(new Error(`${error.name}: ${error.message}`));
        else resolve(value);
      });
    });

  return {
    call,
    close: () => connection.end(),
    async onSignal(signal, listener) {
      const rule = Object.entries(signal).map(([key, value]) => `${key}='${value}'`);
      await call({
        destination: 'org.freedesktop.DBus',
        path: '/org/freedesktop/DBus',
        interface: 'org.freedesktop.DBus',
        member: 'AddMatch',
        signature: 's',
        body: [["type='signal'", ...rule].join(',')],
      });
      const key = client.mangle(signal.path, signal.interface, signal.member);
      const forwardSignal = (values: unknown[] = []) => listener(values);
      client.signals.on(key, forwardSignal);
      return () => client.signals.off(key, forwardSignal);
    },
  };
}
