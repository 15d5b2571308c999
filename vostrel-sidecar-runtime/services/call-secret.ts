import { InterceptingCall, type Interceptor } from '@grpc/grpc-js';

/** The metadata key of the secret which proves that a call comes from the desktop. */
export const CALL_SECRET_KEY = 'vostrel-call-secret';

/**
 * The file descriptor from which the runtime reads the secret when it starts. In an argument or environment variable,
 * the secret would be visible to other programs.
 */
export const CALL_SECRET_DESCRIPTOR = 3;

/** Adds the secret to the metadata of every call, including streams. */
export const withCallSecret =
  (secret: string): Interceptor =>
  (options, nextCall) =>
    new InterceptingCall(nextCall(options), {
      start(metadata, listener, next) {
        metadata.set(CALL_SECRET_KEY, secret);
        next(metadata, listener);
      },
    });
