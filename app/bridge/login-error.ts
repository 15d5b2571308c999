import { type AuthLoginError, parsePendingLoginErrorEnvelope } from '../shared/auth-error';
import { loginErrorChannels } from '../shared/channels/auth';
import { ask, type BridgeEndpoint, listen, type Unsubscribe } from './endpoint';

/**
 * A login error may have arisen before the page was there to hear of it, so the pending one is
 * asked for too. It can come both ways: each is shown once, and acknowledged so that it ends.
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
    ask(endpoint, loginErrorChannels.acknowledge, envelope.id).catch(() => {});
  };

  const stopListening = listen(endpoint, loginErrorChannels.raised, deliver);
  ask(endpoint, loginErrorChannels.getPending).then(deliver, () => {});
  return () => {
    active = false;
    stopListening();
  };
}
