import { closeSync, fstatSync, readFileSync } from 'node:fs';
import { ServerInterceptingCall, type ServerInterceptor, status } from '@grpc/grpc-js';
import {
  CALL_SECRET_DESCRIPTOR,
  CALL_SECRET_KEY,
} from 'vostrel-sidecar-runtime/services/call-secret';
import { isSameSecret } from '../../base/node/same-secret';

function hasCallSecret(): boolean {
  try {
    return fstatSync(CALL_SECRET_DESCRIPTOR).isSocket();
  } catch {
    return false;
  }
}

/**
 * Returns the secret with which the desktop authenticates its calls. Returns null if this process was started without
 * one.
 */
export function readSecretForCallsFromDesktop(): string | null {
  if (!hasCallSecret()) return null;
  const secret = readFileSync(CALL_SECRET_DESCRIPTOR, 'utf8');
  closeSync(CALL_SECRET_DESCRIPTOR);
  return secret;
}

/**
 * Creates an interceptor that rejects calls without the secret. File permissions aren't enough: the agents' commands
 * run as the same user, so they could otherwise connect to the socket and approve their own permission requests.
 */
export const guardCalls =
  (secret: string): ServerInterceptor =>
  (_method, call) =>
    new ServerInterceptingCall(call, {
      start: (next) =>
        next({
          onReceiveMetadata(metadata, accept) {
            const receivedSecret = String(metadata.get(CALL_SECRET_KEY)[0] ?? '');
            if (isSameSecret(receivedSecret, secret)) accept(metadata);
            else
              call.sendStatus({
                code: status.UNAUTHENTICATED,
                details: 'The caller is not authorized.',
              });
          },
        }),
    });
