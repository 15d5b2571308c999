import { closeSync, fstatSync, readFileSync } from 'node:fs';
import { ServerInterceptingCall, type ServerInterceptor, status } from '@grpc/grpc-js';
import {
  CALL_SECRET_DESCRIPTOR,
  CALL_SECRET_KEY,
} from 'vostrel-sidecar-runtime/services/call-secret';
import { isSameSecret } from '../../base/node/same-secret';

function wasHandedOver(): boolean {
  try {
    // Left free, the number belongs to something of Node.js's own, which is no socket.
    return fstatSync(CALL_SECRET_DESCRIPTOR).isSocket();
  } catch {
    return false;
  }
}

/** What the desktop's calls will show. Null when whoever started this process gave none. */
export function readDesktopCallSecret(): string | null {
  if (!wasHandedOver()) return null;
  const secret = readFileSync(CALL_SECRET_DESCRIPTOR, 'utf8');
  closeSync(CALL_SECRET_DESCRIPTOR);
  return secret;
}

/**
 * The agents' commands run as the same user, so the socket's mode does not keep them out: they could
 * allow themselves what the user has refused.
 */
export const guardCalls =
  (secret: string): ServerInterceptor =>
  (_method, call) =>
    new ServerInterceptingCall(call, {
      start: (next) =>
        next({
          onReceiveMetadata(metadata, accept) {
            const shown = String(metadata.get(CALL_SECRET_KEY)[0] ?? '');
            if (isSameSecret(shown, secret)) accept(metadata);
            else call.sendStatus({ code: status.UNAUTHENTICATED, details: 'Not for this caller.' });
          },
        }),
    });
