import { InterceptingCall, type Interceptor } from '@grpc/grpc-js';

/** The metadata of each call that shows that it is the desktop's own. */
export const CALL_SECRET_KEY = 'vostrel-call-secret';

/** Where the runtime finds the secret at its start: an argument or a variable could be read by others. */
export const CALL_SECRET_DESCRIPTOR = 3;

/** Puts the secret on every call, streams included. */
export const withCallSecret =
  (secret: string): Interceptor =>
  (options, nextCall) =>
    new InterceptingCall(nextCall(options), {
      start(metadata, listener, next) {
        metadata.set(CALL_SECRET_KEY, secret);
        next(metadata, listener);
      },
    });
