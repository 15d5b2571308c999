import { type AuthLoginError, parsePendingLoginErrorEnvelope } from '../shared/auth-error';
import { loginErrorChannels } from '../shared/channels/auth';
import { type BridgeEndpoint, sendRequest, subscribeToEvent, type Unsubscribe } from './endpoint';

/**
 * Subscribes to login errors, including one that occurred before the page was loaded. Calls the listener only once for
 * each error, and then acknowledges the error, so that the main process doesn't deliver it again.
 */
export function subscribeToLoginErrors(
  endpoint: BridgeEndpoint,
  listener: (error: AuthLoginError) => void,
): Unsubscribe {
  let active = true;
  const delivered = new Set<string>();

  const deliver = (value: unknown) => {
    const envelope = parsePendingLoginErrorEnvelope(value);
    if (!active || !envelope || delivered.has(envelope.id)) return;
    delivered.add(envelope.id);
    listener(envelope.error);
    sendRequest(endpoint, loginErrorChannels.acknowledge, envelope.id).catch(() => {});
  };

  const stopListening = subscribeToEvent(endpoint, loginErrorChannels.raised, deliver);
  sendRequest(endpoint, loginErrorChannels.getPending).then(deliver, () => {});
  return () => {
    active = false;
    stopListening();
  };
}
