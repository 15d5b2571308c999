import type { BackendStatus } from '../shared/channels/backend';
import type { EventChannel, RequestChannel } from '../shared/channels/channel';
import { buildDesktopBridge, type DesktopBridge } from './desktop-bridge';
import type { BridgeEndpoint } from './endpoint';

/** The status of an agent runtime that is ready for prompts. */
export const READY_BACKEND: BackendStatus = {
  ready: true,
  mode: 'sidecar',
  runtimeConnected: true,
  runtimePromptSubmissionAvailable: true,
  runtimeReconnecting: false,
  sessionActive: true,
  sidecarStatus: 'ready',
  runtimePhase: 'ready',
  runtimeAttempt: 0,
  runtimeError: null,
  runtimeRetryable: false,
  runtimeReasonCode: null,
  runtimeNextRetryAt: null,
  runtimeLastReadyAt: null,
  hostActionsAvailable: false,
  hostActionsState: 'idle',
  hostActionsError: null,
  hostActionsNextRetryAt: null,
  missingLink: null,
};

type Handler = (...args: unknown[]) => unknown;

/**
 * The bridge that tests use instead of the real one. It is connected to a simulated main process, which the test
 * controls.
 */
export interface FakeBridge {
  bridge: DesktopBridge;
  endpoint: BridgeEndpoint;
  /** All requests and messages that the bridge has sent to the main process. */
  sent: { channel: string; args: unknown[] }[];
  answer<Args extends readonly unknown[], Answer>(
    channel: RequestChannel<Args, Answer>,
    handler: (...args: Args) => NoInfer<Answer> | Promise<NoInfer<Answer>>,
  ): void;
  emit<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): void;
  listenerCount(channel: { readonly name: string }): number;
}

/** Creates a bridge for tests. The test defines the responses with `answer`. All other requests fail. */
export function createFakeDesktopBridge(): FakeBridge {
  const handlers = new Map<string, Handler>();
  const listeners = new Map<string, Set<Handler>>();
  const sent: FakeBridge['sent'] = [];

  const endpoint: BridgeEndpoint = {
    async request(channel, ...args) {
      sent.push({ channel, args });
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      return handler(...args);
    },
    message(channel, ...args) {
      sent.push({ channel, args });
    },
    subscribe(channel, listener) {
      const group = listeners.get(channel) ?? new Set();
      listeners.set(channel, group.add(listener));
      return () => group.delete(listener);
    },
  };

  return {
    bridge: buildDesktopBridge(endpoint, 'linux'),
    endpoint,
    sent,
    answer: (channel, handler) => {
      handlers.set(channel.name, handler as unknown as Handler);
    },
    emit: (channel, ...args) => {
      for (const listener of Array.from(listeners.get(channel.name) ?? [])) listener(...args);
    },
    listenerCount: (channel) => listeners.get(channel.name)?.size ?? 0,
  };
}
