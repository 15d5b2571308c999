import type { Unsubscribe } from '../events';

export type BusName = 'session' | 'system';

export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  /** The types of `body`, in the bus's own letters. */
  signature?: string;
  body?: unknown[];
}

export interface BusSignal {
  /** Only this program's signals count; anybody can send one of the same name. */
  sender: string;
  path: string;
  interface: string;
  member: string;
}

/** A connection to the message bus through which the parts of a Linux desktop talk. */
export interface MessageBus {
  /** The first value of the answer. */
  call(call: BusCall): Promise<unknown>;
  onSignal(signal: BusSignal, listener: (values: unknown[]) => void): Promise<Unsubscribe>;
  close(): void;
}

const ANSWER_WITHIN_MS = 5000;

/** Fails where there is no such bus. */
export async function openMessageBus(name: BusName): Promise<MessageBus> {
  if (process.platform !== 'linux') throw new Error('This system has no message bus.');
  const library = await import('@homebridge/dbus-native');
  const client = name === 'system' ? library.systemBus() : library.sessionBus();
  const { connection } = client;
  await new Promise<void>((resolve, reject) => {
    connection.once('connect', resolve);
    connection.once('error', reject);
  });
  // It may go away later; then nothing more is heard of it.
  connection.on('error', () => {});
  connection.stream.unref();

  const call = (request: BusCall) =>
    new Promise<unknown>((resolve, reject) => {
      const timer = setTimeout(
        () => reject(new Error(`No answer from ${request.destination}.`)),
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
      const heard = (values: unknown[] = []) => listener(values);
      client.signals.on(key, heard);
      return () => client.signals.off(key, heard);
    },
  };
}
